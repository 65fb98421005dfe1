export type ByHand = ReturnType<typeof byHand>;

/** Notices what a person does in a way that no bot has, and that changes something: they drag, or press a shortcut. */
export const byHand = (isTextEntry: (element: Element) => boolean) => {
  const FIELDS = 'input,textarea,select,[aria-valuenow]';
  const CLICKED = `a,button,summary,label,input:not([type=range i]),
    ${['button', 'link', 'checkbox', 'switch', 'radio', 'tab', 'option', 'menuitem'].map((role) => `[role=${role}]`).join()}`;
  /** A hand that clicks shakes. */
  const SHAKE_PX = 5;
  /** What is dragged in a list can lie some boxes deep in its row. */
  const ROW_DEPTH = 3;
  const valueOf = (field: Element) => field.getAttribute('aria-valuenow') ?? (field as HTMLInputElement).value;
  const placeOf = (element: Element) => {
    const place: (Element | null)[] = [];
    for (let at: Element | null = element; at && place.length < 2 * ROW_DEPTH; at = at.parentElement)
      place.push(at.parentElement, at.previousElementSibling);
    return place;
  };

  let drag: { element: Element; x: number; y: number; isLong: boolean; isOver: boolean } | null = null;
  let values: Map<Element, string> | null = null;
  let place: (Element | null)[] = [];
  let shortcut: { element: Element; event: KeyboardEvent; focus: Element | null; isTaken?: boolean } | null = null;
  /** By the page: the app refuses the browser's own ones, right after this. A page that ends the event here has taken it. */
  const noteTaken = ({ defaultPrevented }: Event) => {
    if (shortcut) shortcut.isTaken = defaultPrevented;
  };

  return {
    press(element: Element, { clientX: x, clientY: y }: MouseEvent): void {
      drag = { element, x, y, isLong: false, isOver: false };
      values = null;
    },
    move({ clientX, clientY }: MouseEvent): void {
      if (!drag || drag.isOver) return;
      drag.isLong ||= Math.hypot(clientX - drag.x, clientY - drag.y) > SHAKE_PX;
      if (values) return;
      // Not at the press: that leaves the field before, and many a page then works out others.
      values = new Map([...document.querySelectorAll(FIELDS)].map((field) => [field, valueOf(field)]));
      place = placeOf(drag.element);
    },
    release({ clientX: x, clientY: y }: MouseEvent): void {
      if (!drag) return;
      drag.isOver = true;
      const { left, top, right, bottom } = drag.element.getBoundingClientRect();
      // A hand that is still moving when it clicks
      if (drag.element.matches(CLICKED) && x >= left && x <= right && y >= top && y <= bottom) drag = null;
    },
    /** This change is told already. */
    heed(field: Element): void {
      values?.set(field, valueOf(field));
    },
    /** In a text box, most keys write. */
    key(element: Element, event: KeyboardEvent): void {
      const { key, ctrlKey, metaKey } = event;
      const isSending = key === 'Enter' && (ctrlKey || metaKey);
      if (!isSending && (key.length !== 1 || key === ' ' || isTextEntry(element))) return;
      shortcut = { element, event, focus: document.activeElement };
      removeEventListener('keydown', noteTaken); // behind the page's own
      addEventListener('keydown', noteTaken);
    },
    /** What the person has dragged or pressed a shortcut on, once the page has had its turn. */
    settle(): Element | null {
      if (shortcut) {
        const { element, event, focus, isTaken = event.defaultPrevented } = shortcut;
        shortcut = null;
        const now = document.activeElement;
        const isOnlyFocus = now !== focus && now !== null && isTextEntry(now); // "/" leads to many a search
        if (event.key === 'Enter' || (isTaken && !isOnlyFocus)) return element;
      }
      if (!drag?.isOver) return null;
      const { element, isLong } = drag;
      drag = null;
      if (!isLong || !values) return null;
      const isChanged = values.entries().some(([field, value]) => field.isConnected && valueOf(field) !== value);
      const isMoved = element.isConnected && placeOf(element).some((one, at) => one !== place[at]);
      return isChanged || isMoved ? element : null;
    },
  };
};
