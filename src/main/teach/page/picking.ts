export type Picking = ReturnType<typeof picking>;

/** The page at a press, before it takes effect. */
interface Look {
  element: Element;
  /** What the fields hold, and which can be seen. */
  fields: string;
  /** Of the smaller boxes around the element. */
  texts: Map<Element, string>;
}

/** Knows which clicks have only opened or turned a calendar, once a field is filled from it. */
export const picking = () => {
  const STATE = 'input,select,textarea';
  const FIELDS = `select,textarea,input:not(${['hidden', 'button', 'submit', 'reset', 'image'].map((type) => `[type=${type} i]`).join()})`;
  /** A month with its title, and hardly more. */
  const TEXT_MAX = 400;

  const look = (element: Element): Look => {
    const texts = new Map<Element, string>();
    for (let at = element.parentElement; at && at.textContent.length <= TEXT_MAX; at = at.parentElement)
      texts.set(at, at.textContent);
    const fields = [...document.querySelectorAll<HTMLInputElement & { selectedIndex?: number }>(STATE)]
      .map((field) => [field.checkVisibility(), field.checked, field.selectedIndex, field.value].join())
      .join('\n');
    return { element, fields, texts };
  };
  const hasTurned = ({ texts }: Look, next: Look, day: Look) => {
    const around = day.texts.keys().find((box) => texts.has(box));
    return around !== undefined && !around.querySelector(FIELDS) && texts.get(around) !== next.texts.get(around);
  };
  const isBeside = (element: Element, field: Element) => {
    const fields = [...document.querySelectorAll(FIELDS)].filter((one) => one === field || one.checkVisibility());
    const after = fields.findIndex((one) => element.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING);
    return fields.slice(after < 0 ? -1 : Math.max(0, after - 1), after < 0 ? undefined : after + 1).includes(field);
  };

  /** Of the last steps, as long as they were clicks. */
  let clicks: Look[] = [];
  let day: Look | undefined;
  return {
    look,
    clicked: (before: Look) => void clicks.push(before),
    didElse: () => void (clicks = []),
    /** On bare text, such as a day. */
    press: (element: Element) => void (day = clicks.length > 0 ? look(element) : undefined),
    /** How many of the last clicks are of no use to who fills the field by itself: nothing but the calendar has changed. */
    needless(field: Element): number {
      let count = 0;
      for (const click of clicks.toReversed()) {
        if (!day || click.fields !== day.fields) break;
        const isTurn = hasTurned(click, clicks[clicks.length - count] ?? day, day);
        if (isTurn || isBeside(click.element, field)) count++;
        if (!isTurn) break;
      }
      return count;
    },
  };
};
