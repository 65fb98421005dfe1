/**
 * Before a line break is typed: false when the focus is in a box of a single line, where it would submit the form.
 * Until `endLineBreak`, one that lands in such a box after all is cancelled: the page may move the focus meanwhile.
 */
export const beginLineBreak = (): boolean => {
  const takesLines = (target: EventTarget | null | undefined): boolean => {
    if (!(target instanceof Element)) return false;
    if (target.localName === 'textarea') return true;
    if (/^(input|select|button|option|optgroup|iframe|frame|object|embed)$/.test(target.localName)) return false;
    const isEditable = (target as HTMLElement).isContentEditable || target.ownerDocument.designMode === 'on';
    return isEditable || getComputedStyle(target).getPropertyValue('-webkit-user-modify').startsWith('read-write');
  };

  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  if (!takesLines(focused)) return false;

  const state = { blocked: false, end: () => {} };
  const guard = (event: KeyboardEvent | InputEvent) => {
    const isBreak = event instanceof KeyboardEvent ? event.key === 'Enter' : /[\r\n]/.test(event.data ?? '');
    if (!isBreak || takesLines(event.composedPath()[0])) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    state.blocked = true;
  };
  addEventListener('keydown', guard, true);
  addEventListener('beforeinput', guard, true);
  state.end = () => {
    removeEventListener('keydown', guard, true);
    removeEventListener('beforeinput', guard, true);
  };
  Object.assign(globalThis, { evuLineBreak: state });
  return true;
};

/** False when the break was cancelled. */
export const endLineBreak = (): boolean => {
  const state = (globalThis as { evuLineBreak?: { blocked: boolean; end: () => void } }).evuLineBreak;
  state?.end();
  return !state?.blocked;
};
