import type { Pressed } from './contract.ts';
import type { Prelude } from './pictures.ts';

/** What a press sets off, read right before it. A key goes to what has the focus, if no control of the last list is named. */
export const pressed = (
  page: Prelude,
  monthOf: (element: Element, name: string) => string,
  index: number | null,
  choice: string | null,
): Pressed => {
  const MAX_WRITTEN = 60;
  const list: Element[] = Reflect.get(globalThis, '__evuWebElements') ?? [];
  const focused = page.focused();
  const element = index === null ? focused && page.closest(focused, page.INTERACTIVE) : (list[index] ?? null);
  const role = element && page.roleOf(element);
  const name = element ? page.nameOf(element) : '';
  // What is written on a button or link can differ from the name that it has for screen readers.
  const isWritten = /^(button|link|other)$/.test(role ?? '') && element instanceof HTMLElement;
  const written = isWritten ? page.norm(page.shownText(element)).slice(0, MAX_WRITTEN) : '';
  const option = choice !== null && element instanceof HTMLSelectElement ? page.optionMeant(element, choice) : null;
  return {
    role,
    name,
    month: element ? monthOf(element, name) : '',
    enter: element && page.enterPresses(element),
    question: element ? [written, ...page.questionAt(element)] : [],
    option: option ? page.optionWords(option) : '',
  };
};
