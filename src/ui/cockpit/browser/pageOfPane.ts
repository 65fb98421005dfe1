/** Whether it is the page of this pane, over which it lies: it is not in there. */
export const isPageOf = (pane: Element, page: Element): boolean => {
  if (!page.matches('controlledframe')) return false;
  const [own, at] = [pane.getBoundingClientRect(), page.getBoundingClientRect()];
  return at.left < own.right && at.right > own.left && at.top < own.bottom && at.bottom > own.top;
};

/**
 * Whether this pane may take the person's keyboard: it is nowhere, or in the pane's own page. In another pane's page they
 * type as in a terminal.
 */
export const isFreeFor = (pane: Element): boolean => {
  const at = document.activeElement;
  return !at || at === document.body || isPageOf(pane, at);
};
