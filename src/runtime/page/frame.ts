import type { PageCalls } from './contract.ts';

/** Adds a `<controlledframe>`, which the types of the browser do not know. */
export const addFrame: PageCalls['addFrame'] = (attributes) => {
  const element: HTMLElement & { dialog?: object } = document.createElement('controlledframe');
  let lender: Element | null = null;
  const downloads: { url: string; allow(): void; deny(): void }[] = [];
  let wake: (() => void) | undefined;
  Object.assign(element, attributes, {
    takeKeyboard() {
      lender = document.activeElement;
      element.inert = false; // a hidden page takes keys too
      element.focus({ preventScroll: true });
      return lender !== element;
    },
    returnKeyboard() {
      element.inert = Reflect.get(element, 'isHidden');
      if (document.activeElement !== element || lender === element) return; // the person has gone elsewhere, or is here
      element.blur();
      (lender as HTMLElement | null)?.focus({ preventScroll: true });
    },
    async nextDownload() {
      const { promise, resolve } = Promise.withResolvers<void>();
      wake = resolve;
      if (downloads.length === 0) await promise;
      return downloads[0]?.url;
    },
    decideDownload(isAllowed: boolean) {
      downloads.shift()![isAllowed ? 'allow' : 'deny']();
    },
    remove() {
      HTMLElement.prototype.remove.call(element);
      wake?.();
    },
  });
  element.style.cssText = 'position: fixed; opacity: 0';
  element.addEventListener('dialog', (event) => {
    event.preventDefault();
    element.dialog = Reflect.get(event, 'dialog'); // the browser answers "no" as soon as nothing holds this
  });
  element.addEventListener('permissionrequest', (event) => {
    const permission = Reflect.get(event, 'permission');
    // Asked only after a click. Without one, writing counts as reading, which no page may.
    if (permission === 'clipboardSanitizedWrite') Reflect.get(event, 'request').allow();
    if (permission !== 'download' || !wake) return; // the browser refuses what nobody allows
    event.preventDefault(); // the answer comes later
    downloads.push(Reflect.get(event, 'request'));
    wake();
  });
  element.addEventListener('loadabort', (event) => event.preventDefault()); // else the whole address goes to our log
  document.body.append(element);
  return element;
};
