import type { PageCalls, Steering } from './contract.ts';

/** In the pages of views, a function that the browser gives to this world alone. */
declare const steer: ((way: Steering) => void) | undefined;

/** Runs in every document. Keys and clicks that the page leaves alone would open tabs and menus, print or close. */
export const keepShortcuts: PageCalls['keepShortcuts'] = () => {
  const mac = navigator.userAgent.includes('Mac');

  const isEditor = (target?: EventTarget | null) => (target as HTMLElement | null)?.isContentEditable;
  const isField = (element: Element | null) => isEditor(element) || element?.closest?.('input, textarea');

  /** The browser goes by the key's code, which is that of a Latin letter in every layout. */
  const nameOf = ({ key, keyCode }: KeyboardEvent) =>
    keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode) : key;

  const isBrowsers = (event: KeyboardEvent) => {
    const { keyCode, altKey, ctrlKey, metaKey, shiftKey } = event;
    const name = nameOf(event);
    if ((mac ? metaKey : ctrlKey) && !altKey) {
      // Where text has a style, these change it. Elsewhere, U would show the app's source in a window: also on a button
      // beside that text, which still looks selected.
      if (!shiftKey && /^[BIU]$/.test(name))
        return !(isEditor(event.composedPath()[0]) && document.queryCommandEnabled('bold'));
      const editing = shiftKey ? /^[VZ]$/ : /^([ACVXYZ]|Delete|Insert)$/;
      const isZero = keyCode === 48; // which a French keyboard writes with Shift
      return !editing.test(name) && !isZero && !/^(Arrow.*|Home|End|Backspace|Enter|[-+=0])$/.test(name);
    }
    if (altKey && !ctrlKey && !mac) return /^([A-Z]|Alt|Arrow(Left|Right)|Home)$/.test(name);
    return /^F(1|3|5|6|7|12)$/.test(name) || name === (shiftKey ? 'Escape' : 'F10');
  };

  /** These mean the page, as in a browser, when it has no use for them. */
  const wayOf = (event: KeyboardEvent): Steering | undefined => {
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
    const name = nameOf(event);
    if (name === 'F5') return 'reload';
    if (name === 'F3') return 'search';
    if ((mac ? metaKey : ctrlKey) && !altKey) {
      if (name === 'R') return 'reload';
      if (!shiftKey && /^[FG]$/.test(name)) return 'search';
      if (!shiftKey && name === 'P') return 'print';
    }
    const isWay = mac ? metaKey && /^[[\]]$/.test(key) : altKey && /^Arrow(Left|Right)$/.test(key);
    return isWay ? (/^(\[|ArrowLeft)$/.test(key) ? 'back' : 'forward') : undefined;
  };
  const lead = (event: Event, way: Steering | undefined) => {
    if (way && event.isTrusted && !event.defaultPrevented && typeof steer === 'function') steer(way);
  };

  /** In web pages, the browser has something to do with these. Of the app's own, it would open their files in a window. */
  const hasOwnMenu = (part: EventTarget) =>
    typeof steer === 'function' && part instanceof Element && part.matches('a[href], area, img, video, audio, canvas');

  const hasUseForMenu = (event: MouseEvent) => {
    const target = event.composedPath()[0] as Element;
    const selection = getSelection();
    return (
      event.composedPath().some(hasOwnMenu) ||
      isField(target) ||
      target.localName === 'embed' || // a PDF, whose selection only the browser knows
      isField(document.elementFromPoint(event.clientX, event.clientY)) || // a terminal has just put one there
      (selection?.type === 'Range' && selection.containsNode(target, true))
    );
  };

  /** Behind the page's own listeners, which may look whether the event is taken. */
  const refuseLast = <Type extends 'keydown' | 'contextmenu'>(
    type: Type,
    isRefused: (event: WindowEventMap[Type]) => boolean,
  ) => {
    const refuse = (event: WindowEventMap[Type]) => isRefused(event) && event.preventDefault();
    const moveBehind = () => {
      removeEventListener(type, refuse);
      addEventListener(type, refuse);
    };
    // Later than all that listens at the window, where other scripts of ours can set one before this.
    document.addEventListener(type, moveBehind, { capture: true });
  };
  const isOfAnotherSite = () => {
    try {
      return !top!.document;
    } catch {
      return true;
    }
  };
  refuseLast('keydown', (event) => {
    const way = wayOf(event);
    if (way === 'search' && isOfAnotherSite()) return false; // ours finds nothing there, or in a PDF: the browser's own bar does
    lead(event, way);
    return isBrowsers(event);
  });
  addEventListener('mouseup', (event) =>
    lead(event, event.button === 3 ? 'back' : event.button === 4 ? 'forward' : undefined),
  );
  refuseLast('contextmenu', (event) => !hasUseForMenu(event));
  const keepSize = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  const blocking = { capture: true, passive: false };
  // In a web page only while Ctrl is held: beside such a listener, the page scrolls only when it is not busy.
  const followCtrl = ({ ctrlKey }: KeyboardEvent | MouseEvent) => {
    const root = document.documentElement;
    if (ctrlKey || typeof steer !== 'function') root.addEventListener('wheel', keepSize, blocking);
    else root.removeEventListener('wheel', keepSize, blocking);
  };
  for (const type of ['keydown', 'keyup', 'pointermove', 'wheel'] as const)
    addEventListener(type, followCtrl, { capture: true, passive: true });
};
