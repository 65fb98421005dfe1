/**
 * Whether this pane may take the person's keyboard: it is nowhere, or in the pane's own page. In another pane's page they
 * type as in a terminal. A page lies over its pane, not in it.
 */
export const isFreeFor = (pane: Element): boolean => {
  const at = document.activeElement;
  if (!at?.matches('controlledframe')) return !at || at === document.body;
  const [page, own] = [at.getBoundingClientRect(), pane.getBoundingClientRect()];
  return page.left < own.right && page.right > own.left && page.top < own.bottom && page.bottom > own.top;
};
