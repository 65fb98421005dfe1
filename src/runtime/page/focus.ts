import type { PageCalls } from './contract.ts';

/** Null when it is in the page itself. Into frames of other sites it does not see: of those it gives the frame. */
export const focusedInFrame: PageCalls['focusedInFrame'] = () => {
  const get = <T extends Node, K extends keyof T>(node: T, name: K): T[K] =>
    Reflect.get(Object.getPrototypeOf(node), name, node);
  const isFrame = (element: Element | null) => element !== null && /^(i?frame|object|embed)$/.test(element.localName);
  let element = get(document, 'activeElement');
  for (let inner = element; inner;) {
    element = inner;
    const root = inner.shadowRoot ?? (isFrame(inner) ? (inner as HTMLIFrameElement).contentDocument : null);
    inner = root && root.activeElement;
  }
  return window !== window.top || isFrame(element) || element?.ownerDocument !== document ? element : null;
};

/** Whether it has the focus again. `isTaken`: that is about to be taken away, or is gone already. */
export const refocus = async (element: HTMLElement, isTaken: boolean): Promise<boolean> => {
  const PATIENCE_MS = 150;
  const { ownerDocument: inner } = element;
  const taken = new Promise((resolve) => {
    inner.defaultView?.addEventListener('blur', resolve, { once: true });
    setTimeout(resolve, PATIENCE_MS);
  });
  if (isTaken && inner.hasFocus()) await taken;
  inner.defaultView?.focus(); // not every element takes it
  element.focus({ preventScroll: true });
  return inner.activeElement === element || element.matches(':focus');
};

export const untilInFrame: PageCalls['untilInFrame'] = async () => {
  const PATIENCE_MS = 150;
  const isInFrame = () => /^(i?frame|object|embed)$/.test(document.activeElement?.localName ?? '');
  for (const end = performance.now() + PATIENCE_MS; !isInFrame() && performance.now() < end;)
    await new Promise((resolve) => setTimeout(resolve, 2));
  return isInFrame();
};
