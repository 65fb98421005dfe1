import type { PageCalls } from './contract.ts';

/** Moves a dot to the point of the next click, so that the person can watch; `press` makes it flash there. */
export const showCursor: PageCalls['showCursor'] = (x, y, press) => {
  const world = globalThis as { evuCursor?: { host: HTMLElement; dot: HTMLElement } };
  if (!world.evuCursor?.host.isConnected) {
    const host = document.createElement('evu-cursor');
    host.style.cssText =
      'all: initial; position: fixed; left: 0; top: 0; width: 0; height: 0; z-index: 2147483647; pointer-events: none';
    const dot = document.createElement('div');
    dot.style.cssText =
      'position: fixed; left: 0; top: 0; width: 18px; height: 18px; box-sizing: border-box; border-radius: 50%; ' +
      'background: rgb(140 255 190 / 0.55); border: 1.5px solid rgb(10 40 25 / 0.8); pointer-events: none; ' +
      'box-shadow: 0 0 12px rgb(140 255 190 / 0.7); opacity: 0; transform: translate(-30px, -30px); ' +
      'transition: transform 0.28s ease-out, opacity 0.2s';
    host.attachShadow({ mode: 'closed' }).append(dot);
    document.documentElement.append(host);
    dot.getBoundingClientRect(); // from here it moves
    world.evuCursor = { host, dot };
  }
  const { dot } = world.evuCursor;
  dot.style.opacity = '1';
  dot.style.transform = `translate(${x - 9}px, ${y - 9}px)`;
  const flash = [1, 1.8, 1].map((brightness) => ({ filter: `brightness(${brightness})` }));
  if (press) dot.animate(flash, 220);
};
