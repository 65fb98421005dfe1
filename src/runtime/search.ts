import { ignoreGone } from './commandError.ts';
import type { Frame } from './frame.ts';
import { PAGE_TREE } from './hands.ts';
import type { Wish } from './page/contract.ts';
import { pageFunction } from './pageScripts.ts';
import type { View } from './view.ts';

/** The person looks for something in the page of a view, until they close the bar, or leave it and the page. */
export const search = async (view: View, frame: Frame): Promise<void> => {
  const isOpen = await frame.run(function () {
    this.leaveScreen(); // it would lie over the bar
    this.searchBar?.focus();
    return Boolean(this.searchBar);
  });
  if (isOpen) return;
  const ask = (found?: string): Promise<Wish | null> => frame.run(pageFunction('search', 'nextWish'), found);
  const find = async (wish: Wish | null): Promise<string> => {
    const script = `${pageFunction('find')}(${PAGE_TREE}(), ${JSON.stringify(wish)})`;
    return (await view.run(script, 'app').catch(ignoreGone)) ?? '';
  };
  const leave = (_url: string, sameDocument: boolean) => {
    const close = () =>
      frame.run(function () {
        this.searchBar?.leave();
      });
    if (!sameDocument) close().catch(ignoreGone);
  };
  let isInPage = false; // they have gone on there, and keep their place
  const goOn = () => void (isInPage = true);
  view.on('navigated', leave);
  view.on('clicked', goOn);
  try {
    for (let wish = await ask(); wish;) {
      isInPage = false;
      wish = await ask(await find(wish));
    }
    await find(isInPage ? { text: '', step: 'stay' } : null);
  } finally {
    view.off('navigated', leave);
    view.off('clicked', goOn);
  }
};
