/** What keys go to, also inside of a page's own elements, or of a frame that is a text editor. */
export const focused = (): Element | null => {
  let element = document.activeElement;
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
  const inner = (element as HTMLIFrameElement | null)?.contentDocument?.activeElement;
  return (inner as HTMLElement | undefined)?.isContentEditable ? inner! : element;
};

/**
 * What typed text would meet. The browser puts it where the last text cursor was, even when the focus has left that box
 * for a button or a list: so this is asked first.
 */
export const takesText = (box: Element | null): 'text' | 'keys' | 'picks' | 'nothing' => {
  const { HTMLElement, HTMLInputElement, HTMLSelectElement } = box?.ownerDocument.defaultView ?? window; // a frame's own
  if (box instanceof HTMLSelectElement) return 'keys';
  if (box && Reflect.get(box, 'readOnly') === true) return 'nothing';
  if (box instanceof HTMLInputElement) {
    if (/^(text|search|url|tel|email|password|number)$/.test(box.type)) return 'text';
    return /^(date|datetime-local|month|week|time|color)$/.test(box.type) ? 'picks' : 'nothing';
  }
  if (!(box instanceof HTMLElement) || box.isContentEditable || box.ownerDocument.designMode === 'on') return 'text';
  if (box.matches('[role=option],[role=listbox]')) return 'keys';
  // In these, and in elements that a page has made itself, the true focus can lie deeper than anyone can see.
  const isClosed = /^(textarea|i?frame|object|embed)$|-/.test(box.localName) && !box.shadowRoot;
  const isOpaque = isClosed || Reflect.get(box, 'editContext');
  return isOpaque ? 'text' : 'nothing';
};
