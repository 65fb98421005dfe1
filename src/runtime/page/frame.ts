import type { PageCalls } from './contract.ts';

/** A window that a page asks for: shown in an element of ours, or nowhere. */
interface OfferedWindow {
  targetUrl: string;
  window: { attach(frame: Element): void };
}

/** Adds a `<controlledframe>`, which the types of the browser do not know. */
export const addFrame: PageCalls['addFrame'] = function addFrame(attributes) {
  const element: HTMLElement & { dialog?: object } = document.createElement('controlledframe');
  let lender: Element | null = null;
  /** For 5 s after a click or key, the browser lets a page fill the screen. */
  let oursCountUntil = 0;
  let lastKeyAt = -Infinity;
  const noteKey = () => void (lastKeyAt = performance.now());
  addEventListener('keydown', noteKey, { capture: true });
  /** The UI hears nothing of a loan: its menus would close, and what is half typed would go. */
  const hide = (event: Event) => {
    if (event.target === lender || event.target === element) event.stopImmediatePropagation();
  };
  const FOCUS_EVENTS = ['blur', 'focusout', 'focus', 'focusin'];
  const downloads: { url: string; allow(): void; deny(): void }[] = [];
  let wake: (() => void) | undefined;
  const windows: OfferedWindow[] = [];
  let wakeForWindow: (() => void) | undefined;
  const returnKeyboard = () => {
    oursCountUntil = performance.now() + 5000;
    element.inert = Reflect.get(element, 'isHidden');
    if (!lender) return; // the person is here
    const isElsewhere = document.activeElement !== element; // they have clicked there meanwhile
    if (!isElsewhere) {
      element.blur();
      (lender as HTMLElement).focus({ preventScroll: true });
    }
    for (const type of FOCUS_EVENTS) removeEventListener(type, hide, { capture: true });
    if (isElsewhere && document.activeElement !== lender) {
      lender.dispatchEvent(new FocusEvent('blur'));
      lender.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
    }
    lender = null;
  };
  Object.assign(element, attributes, {
    begun: new Promise((resolve) => element.addEventListener('loadstop', () => resolve(0), { once: true })),
    hasFocus: () => document.activeElement === element,
    tellFocus() {
      const holder = document.activeElement ?? document.body;
      if (['body', element.localName].includes(holder.localName)) element.focus({ preventScroll: true });
    },
    renewFocus() {
      if (document.activeElement !== element) return;
      for (const type of FOCUS_EVENTS) addEventListener(type, hide, { capture: true });
      element.blur();
      element.focus({ preventScroll: true });
      if (!lender) for (const type of FOCUS_EVENTS) removeEventListener(type, hide, { capture: true });
    },
    sinceKeyElsewhere: () => (document.activeElement === element ? undefined : performance.now() - lastKeyAt),
    takeKeyboard(pause: number) {
      const before = document.activeElement;
      if (before !== element && performance.now() - lastKeyAt < pause) return undefined;
      oursCountUntil = Infinity;
      element.inert = false; // a hidden page takes keys too
      if (before !== element) {
        lender = before ?? document.body;
        for (const type of FOCUS_EVENTS) addEventListener(type, hide, { capture: true });
      }
      element.focus({ preventScroll: true });
      return before !== element;
    },
    returnKeyboard,
    async nextDownload() {
      const { promise, resolve } = Promise.withResolvers<void>();
      wake = resolve;
      if (downloads.length === 0) await promise;
      return downloads[0]?.url;
    },
    decideDownload(isAllowed: boolean) {
      downloads.shift()![isAllowed ? 'allow' : 'deny']();
    },
    async nextWindow() {
      const { promise, resolve } = Promise.withResolvers<void>();
      wakeForWindow = resolve;
      if (windows.length === 0) await promise;
      const offered = windows.shift();
      if (!offered) return null;
      const frame = addFrame({
        partition: Reflect.get(element, 'partition'),
        isUnheard: true,
        askedFor: offered.targetUrl,
      }) as HTMLElement;
      frame.style.cssText = `${element.style.cssText} opacity: 0.001; pointer-events: none;`;
      frame.addEventListener('close', () => {
        if (Reflect.get(frame, 'isKept')) return;
        const hadKeyboard = document.activeElement === frame;
        frame.remove();
        if (!hadKeyboard) return;
        element.inert = false; // it is shown again
        element.focus();
      });
      offered.window.attach(frame);
      return frame;
    },
    leaveScreen: () => document.fullscreenElement === element && document.exitFullscreen(),
    remove() {
      returnKeyboard();
      Reflect.get(element, 'searchBar')?.remove();
      notice.remove();
      removeEventListener('keydown', noteKey, { capture: true });
      HTMLElement.prototype.remove.call(element);
      wake?.();
      wakeForWindow?.();
    },
  });
  /** Else a page could pass for the app's own settings, and get what is typed there. */
  const notice = document.createElement('div');
  notice.popover = 'manual'; // the only thing that the browser draws above it
  notice.role = 'status';
  notice.style.cssText = `inset: 24px auto auto 50%; translate: -50%; width: max-content; padding: 12px 16px; border: 1px solid var(--color-line-strong);
    border-radius: 8px; background: var(--color-raised); box-shadow: var(--shadow-menu); color: var(--color-ink);
    font: 14px var(--font-sans); pointer-events: none`;
  let hideNotice: ReturnType<typeof setTimeout> | undefined;
  element.addEventListener('webkitfullscreenchange', () => {
    clearTimeout(hideNotice);
    notice.remove();
    if (document.fullscreenElement !== element) return;
    document.body.append(notice);
    notice.showPopover();
    hideNotice = setTimeout(() => notice.remove(), 6000);
  });
  element.style.cssText = 'position: fixed; opacity: 0';
  element.addEventListener('dialog', (event) => {
    if (Reflect.get(element, 'isUnheard')) return; // nobody could answer it
    event.preventDefault();
    element.dialog = Reflect.get(event, 'dialog'); // the browser answers "no" as soon as nothing holds this
  });
  element.addEventListener('permissionrequest', (event) => {
    const permission = Reflect.get(event, 'permission');
    // Asked only after a click. Without one, writing counts as reading, which no page may.
    if (permission === 'clipboardSanitizedWrite') Reflect.get(event, 'request').allow();
    const mayFill = Reflect.get(element, 'mayFillScreen') && performance.now() > oursCountUntil;
    if (permission === 'fullscreen' && mayFill) {
      const request = Reflect.get(event, 'request');
      const site = URL.parse(request.origin)?.host || request.origin;
      const isEnglish = document.documentElement.lang === 'en';
      notice.textContent = isEnglish
        ? `${site} fills the screen. Press Esc to leave.`
        : `${site} ocupa a tela inteira. Pressione Esc para sair.`;
      request.allow();
    }
    // The browser refuses what nobody allows. A new window can want to save a file before its owner asks for that.
    if (permission !== 'download' || !(wake || Reflect.get(element, 'isUnheard'))) return;
    event.preventDefault(); // the answer comes later
    downloads.push(Reflect.get(event, 'request'));
    wake?.();
  });
  element.addEventListener('newwindow', (event) => {
    const offered = event as Event & OfferedWindow;
    const mayOpen = /^(?:https?|about|blob):/.test(offered.targetUrl);
    if (!mayOpen || !wakeForWindow) return; // the browser drops what nobody takes
    event.preventDefault();
    windows.push(offered);
    wakeForWindow();
  });
  element.addEventListener('loadabort', (event) => event.preventDefault()); // else the whole address goes to our log
  document.body.append(element);
  return element;
};
