/** A function that the browser gives to this world alone. */
declare const titled: (title: string) => void;

/** Runs in every document of a view, in a world of its own: the protocol has no event for titles. */
export const watchTitle = () => {
  const report = () => titled(document.title);
  addEventListener('DOMContentLoaded', () => {
    report();
    new MutationObserver(report).observe(document.head, { subtree: true, childList: true, characterData: true });
  });
};
