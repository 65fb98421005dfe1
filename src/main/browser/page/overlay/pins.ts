import type { OverlayPin } from '../contract.ts';
import type { Drawing } from './drawing.ts';
import type { Picking } from './picking.ts';

/** The numbers of the comments, which stay with their elements. */
export const pins = ({ badges, attach, make, px, boxOf }: Drawing, picking: Picking) => {
  let list: OverlayPin[] = [];

  const find = (selector: string | null) => {
    let root: ParentNode | null | undefined = document;
    let found: Element | null = null;
    try {
      for (const part of selector?.split(' >>> ') ?? []) {
        found = root?.querySelector(part) ?? null;
        root = found?.shadowRoot;
      }
      return found;
    } catch {
      return null;
    }
  };
  const placePins = () => {
    attach();
    for (const [at, { selector, docRect }] of list.entries()) {
      const element = find(selector);
      const { x, y } = element ? boxOf(element) : { x: docRect.x - scrollX, y: docRect.y - scrollY };
      const badge = badges.children[at] as HTMLElement;
      Object.assign(badge.style, {
        left: px(Math.round(Math.max(2, x - 11))),
        top: px(Math.round(Math.max(2, y - 11))),
      });
    }
    picking.follow();
  };
  let isPlacing = false;
  const placeSoon = () => {
    if (isPlacing) return;
    isPlacing = true;
    requestAnimationFrame(() => {
      isPlacing = false;
      placePins();
    });
  };
  addEventListener('scroll', placeSoon, { capture: true, passive: true });
  addEventListener('resize', placeSoon);
  setInterval(() => list.length > 0 && placePins(), 500); // pages also move things without a scroll

  return {
    render(wanted: OverlayPin[]) {
      list = Array.isArray(wanted) ? wanted.slice(0, 500) : [];
      badges.replaceChildren();
      for (const { index } of list) make('div', 'pin', badges).textContent = `${index}`;
      placePins();
      picking.show();
      return list.length;
    },
    pinCount: () => badges.childElementCount,
  };
};
