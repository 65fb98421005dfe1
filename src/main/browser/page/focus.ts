/**
 * What typed text would meet. The browser puts it where the last text cursor was, even when the focus has left that box
 * for a button or a list: so this is asked first.
 */
export const takesText = (): 'text' | 'keys' | 'nothing' => {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  if (focused instanceof HTMLSelectElement) return 'keys';
  if (focused instanceof HTMLInputElement)
    return /^(text|search|url|tel|email|password|number)$/.test(focused.type) ? 'text' : 'nothing';
  if (!(focused instanceof HTMLElement) || focused.isContentEditable || document.designMode === 'on') return 'text';
  // In these, and in elements that a page has made itself, the true focus can lie deeper than anyone can see.
  const isOpaque = /^(textarea|i?frame|object|embed)$|-/.test(focused.localName) || Reflect.get(focused, 'editContext');
  return isOpaque ? 'text' : 'nothing';
};
