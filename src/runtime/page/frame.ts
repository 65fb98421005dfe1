import type { PageCalls } from './contract.ts';

/** Adds a `<controlledframe>`, which the types of the browser do not know. */
export const addFrame: PageCalls['addFrame'] = (attributes) => {
  const element: HTMLElement & { dialog?: object } = document.createElement('controlledframe');
  let lender: Element | null = null;
  Object.assign(element, attributes, {
    takeKeyboard() {
      lender = document.activeElement;
      element.inert = false; // a hidden page takes keys too
      element.focus({ preventScroll: true });
    },
    returnKeyboard() {
      element.inert = Reflect.get(element, 'isHidden');
      if (document.activeElement !== element || lender === element) return; // the person has gone elsewhere, or is here
      element.blur();
      (lender as HTMLElement | null)?.focus({ preventScroll: true });
    },
  });
  element.style.cssText = 'position: fixed; opacity: 0';
  element.addEventListener('dialog', (event) => {
    event.preventDefault();
    element.dialog = Reflect.get(event, 'dialog'); // the browser answers "no" as soon as nothing holds this
  });
  element.addEventListener('permissionrequest', (event) => {
    // Asked only after a click. Without one, writing counts as reading, which no page may.
    if (Reflect.get(event, 'permission') === 'clipboardSanitizedWrite') Reflect.get(event, 'request').allow();
  });
  element.addEventListener('loadabort', (event) => event.preventDefault()); // else the whole address goes to our log
  document.body.append(element);
  return element;
};
