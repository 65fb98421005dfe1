import type { Pressed } from './contract.ts';
import type { Prelude } from './pictures.ts';

/** What a press sets off, read right before it. A key goes to what has the focus, if no control of the last list is named. */
export const pressed = (page: Prelude, index: number | null): Pressed => {
  const list: Element[] = Reflect.get(globalThis, '__evuWebElements') ?? [];
  const focused = page.get(document, 'activeElement');
  const element = index === null ? focused && page.closest(focused, page.INTERACTIVE) : (list[index] ?? null);
  return {
    role: element && page.roleOf(element),
    name: element ? page.nameOf(element) : '',
    enter: element && page.enterPresses(element),
    question: element ? page.questionAt(element) : [],
  };
};
