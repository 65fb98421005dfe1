import type { PageCalls } from './contract.ts';

/** Runs in the page. Some pages never stop scrolling by themselves: nobody waits for them longer than a second. */
export const untilStill: PageCalls['untilStill'] = async () => {
  const scrolls = () =>
    new Promise((resolve) => {
      addEventListener('scroll', () => resolve(true), { capture: true, once: true });
      setTimeout(resolve, 150, false);
    });
  const end = Date.now() + 1000;
  while (Date.now() < end && (await scrolls()));
};
