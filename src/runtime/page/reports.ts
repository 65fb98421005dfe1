import type { PageCalls } from './contract.ts';

/** A function that the browser gives to this world alone. */
declare const titled: (title: string) => void;

/** Runs in every document of a view, in a world of its own: the protocol has no events for these. */
export const watchPage: PageCalls['watchPage'] = () => {
  const report = () => titled(String(document.title).slice(0, 300).toWellFormed()); // a page can set one of any length
  const watch = () => {
    report();
    new MutationObserver(report).observe(document.head, { subtree: true, childList: true, characterData: true });
  };
  if (document.readyState === 'loading') addEventListener('DOMContentLoaded', watch);
  else watch();
};
