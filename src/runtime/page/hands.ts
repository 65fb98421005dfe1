import type { Hands, PageCalls, StrayKey } from './contract.ts';

/** Frames are told by the place that they, or those around them, have among the page's own (`window[0]`), and their number. */
type Touch =
  | `stray ${string}`
  | 'key'
  | 'enter'
  | 'click'
  | 'taken over'
  | 'person'
  | 'agent'
  | `${'text' | 'press'} in frame ${number} of ${number}`;
/** A function that the browser gives to this world alone. */
declare const touched: ((what: Touch) => void) | undefined;

/**
 * Runs in every document of a view before its own scripts, in a world of its own. A person and an agent can work in one page:
 * this knows whose hands are on it, whose text stands in which field, and which field the next key is for. All rests on
 * events that only the browser can make, so the page can neither ask for it nor change it.
 */
export const watchHands: PageCalls['watchHands'] = (agentsTwist) => {
  /** Somebody who has only put the cursor into a field, and then done nothing for so long, does not mean to type there. */
  const ABSENT_MS = 60_000;

  /** The fields of a form hide its members, and named pictures those of the document: this asks the prototype. */
  const get = <T extends Node, K extends keyof T>(node: T, name: K): T[K] =>
    Reflect.get(Object.getPrototypeOf(node), name, node);
  const contains = (outer: Node, inner: Node) => Node.prototype.contains.call(outer, inner);
  const touch = (what: Touch) => typeof touched === 'function' && touched(what);

  const focused = (): Element | null => {
    let element = get(document, 'activeElement');
    while (element && get(element, 'shadowRoot')?.activeElement) element = get(element, 'shadowRoot')!.activeElement;
    return element;
  };
  const isControl = (field: Element) => field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  /** Where a person can write something that would be missed: also a date. Some editors are made by their style alone. */
  const takesText = (field: Element) =>
    field instanceof HTMLInputElement
      ? !/^(checkbox|radio|range|color|file|submit|button|image|reset)$/.test(field.type)
      : isControl(field) || getComputedStyle(field).getPropertyValue('-webkit-user-modify').startsWith('read-write');
  const textOf = (field: Element): string =>
    isControl(field) ? field.value : (get(field as HTMLElement, 'innerText') ?? '');
  /** What formatting leaves as it is: a page may put brackets into a phone number. */
  const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');

  /** What the person has typed into a field. */
  interface PersonsText {
    /** What the field held before they typed. */
    before: string;
    /** Its form went to the browser, or to a script of the page that has these requests: as it is, at these times. */
    handed?: { at: number[]; text: string; requests: PerformanceObserver | undefined; isTaken?: boolean };
    submit?: Event;
  }
  const persons = new Map<Element, PersonsText>();
  /**
   * A script can refuse a form, as "A date is missing", or hide it for the next step. One that takes it sends something, or
   * does away with the text.
   */
  const isSent = (field: Element, { handed, submit }: PersonsText) =>
    handed !== undefined &&
    (submit?.defaultPrevented === false || handed.isTaken === true || textOf(field) !== handed.text);
  /**
   * The fields of which all text is one bot's; with that text, once the page is done with it, and what it was to replace: a
   * page can refuse that, or put the cursor beside it.
   */
  const bots = new Map<Element, { botId: string; letters?: string; replaced?: string | undefined }>();
  const typedInto = new WeakSet<Element>();
  const nearby = <T>(fields: Map<Element, T>, field: Element) =>
    [...fields.keys()].filter((other) => contains(other, field) || contains(field, other));
  const isPersons = (field: Element) => nearby(persons, field).some((own) => textOf(own).trim() !== '');
  /** Most lists have a filter that is a plain text field, and only its name tells. */
  const SEARCH = /^\W*(search|find|filter|buscar?|pesquisar?|procurar|filtrar|q$)(?![a-z])/i;
  const QUERIES = 'form[action]:not([method],[action=""],[action^="#"],[action^="javascript:" i])';
  const isSearch = (field: Element): boolean =>
    Element.prototype.closest.call(field, 'search,[role=search],[role=searchbox],form[method=get i]') !== null ||
    (field instanceof HTMLInputElement &&
      (field.type === 'search' ||
        Element.prototype.closest.call(field, QUERIES) !== null ||
        ['placeholder', 'aria-label', 'name'].some((name) =>
          SEARCH.test(Element.prototype.getAttribute.call(field, name) ?? ''),
        )));
  const isUnsent = (field: Element): boolean => {
    const own = persons.get(field);
    const text = !own || isSent(field, own) || !get(field, 'isConnected') ? '' : textOf(field);
    const isPassword = isControl(field) && field.type === 'password';
    return text.trim() !== '' && text !== own?.before && !isPassword && !isSearch(field);
  };

  /** Who has pressed a key or clicked last. */
  let hand: 'agent' | 'person' | undefined;
  /** When the person has, since an agent last began. */
  let touchedAt: number | undefined;
  /** When an agent last began. */
  let takenAt = 0;
  /** Where the focus was when they did. */
  let left: Element | null = null;
  /** The person's field, from which an agent has taken the focus: their next key still belongs there. */
  let lender: { field: Element; range?: Range | undefined; isAway?: boolean } | undefined;
  /** Whether they were last in a frame of another site. */
  let isAway = false;
  /** Where an agent's keys go. Once one of them would have gone elsewhere, none is let through any more. */
  let aim: { field: Element; taken: number; isLost: boolean } | undefined;

  /** What an agent has clicked or aimed at, since the person did anything. */
  let chosen: Element | undefined;

  const touchedByPerson = () => {
    if (touchedAt === undefined) left = document.hasFocus() ? focused() : null;
    chosen = undefined;
    [hand, touchedAt, isAway] = ['person', performance.now(), false];
  };
  const isAimed = (): boolean => {
    const now = focused();
    if (!aim || aim.isLost || !now) return false;
    const { field } = aim;
    // Some pages draw their fields anew at each letter.
    const isDrawnAnew =
      now !== field &&
      !get(field, 'isConnected') &&
      get(now, 'localName') === get(field, 'localName') &&
      get(now, 'id') === get(field, 'id') &&
      textOf(now) !== '' &&
      textOf(now) === textOf(field);
    if (isDrawnAnew) {
      aim.field = now;
      if (bots.has(field)) bots.set(now, bots.get(field)!);
    }
    aim.isLost = aim.field !== now;
    return !aim.isLost;
  };

  const onAgentsKey = (event: KeyboardEvent) => {
    hand = 'agent';
    const isLetter = event.code === '';
    if (event.key === 'Control' || (!aim && !isLetter)) return;
    // The end of a key goes to where the page has sent the focus at its beginning, as a person's does.
    const isFine = event.type === 'keyup' ? aim?.isLost === false : isAimed();
    if (aim && isFine && event.type === 'keydown') aim.taken++;
    if (isFine) return;
    if (aim && event.type === 'keypress') aim.taken--; // the page has moved the focus between the key and its letter
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  /** The window's keyboard can have come to the page itself meanwhile. To anything else there, the person has moved on. */
  const isStillAway = () => isAway && /^(i?frame|object|embed|body|html)$/.test(focused()?.localName ?? 'body');
  /** Those of a frame, which alone sees the keys that go there. */
  const handsIn = (frame: Element): Hands | undefined => {
    try {
      return Reflect.get((frame as HTMLIFrameElement).contentWindow ?? {}, 'evuHands');
    } catch {
      return undefined; // another site's
    }
  };
  /** Gives the focus back, and tells to which field. */
  const restore = ({ field, range }: NonNullable<typeof lender>): Element | undefined => {
    get(field as HTMLElement, 'focus').call(field);
    if (focused() !== field) return undefined;
    if (range) {
      getSelection()?.removeAllRanges();
      getSelection()?.addRange(range);
    }
    const inner = handsIn(field);
    return inner ? inner.giveBack() : field;
  };
  const typedByPerson = (key: 'key' | 'enter' = 'key') => {
    touch(key);
    touchedByPerson();
    if (aim) aim.isLost = true;
  };
  /** Only a person's text is put together so. Dictation and pickers of signs press no key. */
  const onComposition = (event: Event) => {
    if (event.isTrusted) typedByPerson();
  };
  /** Of the key that is down. What it writes comes with the number of the sign, by which "." would be the key Delete. */
  let keyNumber = 0;
  /**
   * Only the app can lead a key into a frame of another site. Until that has taken one, all go this way. What a key writes
   * is told by its second event: an accent can have come before it.
   */
  const sendAway = (event: KeyboardEvent) => {
    event.stopImmediatePropagation();
    const { key, code, ctrlKey, altKey, metaKey, shiftKey } = event;
    if (event.type === 'keydown') keyNumber = event.keyCode;
    if (/^(Dead|Process|Unidentified)$/.test(key)) return touch('stray null');
    const writes = !ctrlKey && !metaKey && (key === 'Enter' || /^.$/u.test(key));
    if (writes && event.type === 'keydown') return;
    event.preventDefault();
    const modifiers = Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);
    const stray: StrayKey = { key, code, windowsVirtualKeyCode: keyNumber, modifiers };
    if (writes) stray.text = key === 'Enter' ? '\r' : key;
    touch(`stray ${JSON.stringify(stray)}`);
  };
  const onKey = (event: KeyboardEvent) => {
    if (!event.isTrusted) return;
    if (event.type === 'keydown') isTyping = false;
    if (event.location === 3 && !event.code.startsWith('Numpad')) return onAgentsKey(event); // see `AGENTS_KEY`
    const isBrought = event.location === KeyboardEvent.DOM_KEY_LOCATION_RIGHT; // see `BROUGHT_KEY`
    const isOnItsWay = !isBrought && isStillAway();
    if (event.type === 'keypress' && !isBrought && (lender?.isAway || isOnItsWay)) return sendAway(event);
    if (event.type !== 'keydown' || /^(Control|Shift|Alt|AltGraph|Meta|CapsLock)$/.test(event.key)) return;
    typedByPerson(event.key === 'Enter' && !event.shiftKey ? 'enter' : 'key');
    isAway = isOnItsWay;
    const [own, now] = [lender, focused()];
    // Where a password is asked for, an agent has left the rest to them.
    const isForPassword = now instanceof HTMLInputElement && now.type === 'password';
    if (own?.isAway && isBrought) return;
    if (isOnItsWay || (own?.isAway && (own.field === now || !isForPassword))) return sendAway(event);
    lender = undefined;
    if (!own || own.field === now || isForPassword) return;
    const field = restore(own);
    if (!field) return; // a dialog lies over it
    event.stopImmediatePropagation(); // what had the focus until now must not hear this key
    // Its field must: many a chat is sent by Enter.
    const isHeld = !EventTarget.prototype.dispatchEvent.call(field, new KeyboardEvent(event.type, event));
    if (isHeld) event.preventDefault();
    // The browser drops the letter of a key that has led into a frame.
    const isDropped = !isHeld && field.ownerDocument !== document;
    if (isDropped && /^.$/u.test(event.key) && !event.ctrlKey && !event.altKey && !event.metaKey)
      field.ownerDocument.execCommand('insertText', false, event.key);
  };
  const onPointer = (event: PointerEvent) => {
    if (!event.isTrusted) return;
    isTyping = false;
    const [at] = event.composedPath();
    if (event.twist === agentsTwist) {
      hand = 'agent';
      chosen = at instanceof Element ? at : undefined;
      return;
    }
    touch('click');
    if (at instanceof Element && takesText(at)) touch('key'); // they are about to
    touchedByPerson();
    lender = undefined;
  };

  /** No key or click has followed the last letter. A page that collects the fields then only looks what has changed. */
  let isTyping = false;
  /** Before any hand was on it, a page types by itself. */
  const writer = () => hand ?? (navigator.userActivation.hasBeenActive ? 'person' : undefined);
  let before: { field: Element; text: string } | undefined;
  const fieldOf = (event: Event) => {
    const [field] = event.composedPath();
    return event.isTrusted && field instanceof Element && takesText(field) ? field : undefined;
  };
  const onBeforeInput = (event: Event) => {
    const field = fieldOf(event);
    if (field && writer() === 'person' && !persons.has(field)) before = { field, text: textOf(field) };
  };
  const onInput = (event: Event) => {
    const [field, by] = [fieldOf(event), writer()];
    if (!field) return;
    isTyping = true;
    typedInto.add(field);
    if (by) touch(by);
    if (by !== 'person') return;
    for (const own of nearby(bots, field)) bots.delete(own);
    const known = persons.get(field);
    if (known) return void persons.set(field, { before: known.before });
    for (const old of persons.keys()) if (!get(old, 'isConnected')) persons.delete(old);
    persons.set(field, { before: before?.field === field ? before.text : '' });
  };

  /** What is pressed without a change to any field. */
  const PRESSED = 'a[href],button,summary,input,[role=button],[role=link],[role=option],[role=tab],[role^=menuitem]';
  const touchFrame = (how: 'text' | 'press', inner: Window | null = window) => {
    let outer = inner;
    while (outer && outer.parent !== outer && outer.parent !== top) outer = outer.parent;
    let place = top!.length - 1;
    while (place >= 0 && top![place] !== outer) place--;
    touch(`${how} in frame ${place} of ${top!.length}`);
  };
  /** What the person does in a frame: whoever follows their steps in the page hears nothing else of it. */
  const onFrame = (event: Event) => {
    const [at] = event.composedPath();
    if (!event.isTrusted || writer() !== 'person' || !(at instanceof Element)) return;
    if (event instanceof KeyboardEvent) {
      // Some editors take the key, and write by themselves.
      const isText = /^.$/u.test(event.key) && !event.ctrlKey && !event.metaKey && takesText(at);
      if (isText) touchFrame('text');
    } else if (event.type === 'input') touchFrame(takesText(at) ? 'text' : 'press');
    else if (
      !takesText(at) &&
      (Element.prototype.closest.call(at, PRESSED) || getComputedStyle(at).cursor === 'pointer')
    )
      touchFrame('press');
  };

  /** Where a frame may run no scripts, ours hear nothing either. Some editors are such frames. */
  const silentFrames = new MutationObserver(([change]) => {
    const inner = change!.target.ownerDocument;
    const field = inner && (get(inner, 'activeElement') as HTMLElement | null);
    if (field && get(field, 'isContentEditable')) touchFrame('text', inner.defaultView);
  });
  const onFocus = (event: Event) => {
    const [field] = event.composedPath();
    lastFocused = field instanceof Element ? field : undefined;
  };
  const onFocusGone = () => {
    const frame = focused();
    if (lender?.isAway && touchedAt !== undefined && frame?.localName === 'iframe')
      [lender, isAway] = [undefined, true];
    if (!frame || !Element.prototype.matches.call(frame, 'iframe[sandbox]:not([sandbox~=allow-scripts i])')) return;
    const inner = get(frame as HTMLIFrameElement, 'contentDocument');
    if (inner) silentFrames.observe(inner, { subtree: true, childList: true, characterData: true });
  };

  /** What scripts ask for right after a form was handed to them counts as its sending, when the site has answered well. */
  const requestsOf = (page: typeof globalThis) =>
    new page.PerformanceObserver((list, requests) => {
      const isEarlier = page.performance.timeOrigin - performance.timeOrigin; // each document has a clock of its own
      for (const { initiatorType, startTime, responseStatus } of list.getEntries() as PerformanceResourceTiming[]) {
        const isAnswered = responseStatus > 0 && responseStatus < 400; // 0 when it has not reached the site
        if (!isAnswered || !/^(fetch|xmlhttprequest)$/.test(initiatorType)) continue;
        for (const { handed } of persons.values()) {
          if (handed?.requests !== requests) continue;
          const delays = handed.at.map((at) => startTime + isEarlier - at);
          if (delays.some((delay) => delay > -1 && delay < 1000)) handed.isTaken = true;
        }
      }
    });
  const ownRequests = requestsOf(globalThis);
  const requestsAround = window.frameElement ? requestsOf(window.parent as typeof window) : undefined;
  const handOver = (field: Element, text: PersonsText, event: Event, requests?: PerformanceObserver) => {
    requests?.observe({ type: 'resource' });
    const [at, now, { handed }] = [performance.now(), textOf(field), text];
    // Many a page collects its fields again once they are saved, to know later what has changed.
    if (event.type === 'formdata' && handed?.text === now)
      Object.assign(handed, { at: [...handed.at.slice(-20), at], requests: requests ?? handed.requests });
    else text.handed = { at: [at], text: now, requests };
    if (event.type === 'submit') text.submit = event;
  };

  /** A form goes with all that is in it, also where a script of the page collects its fields to send them. */
  const onSent = (event: Event) => {
    const { target: form, isTrusted, type } = event;
    if (!isTrusted || (type === 'formdata' && isTyping)) return;
    for (const [field, text] of persons)
      if (form === (isControl(field) ? field.form : Element.prototype.closest.call(field, 'form')))
        handOver(field, text, event, ownRequests);
  };
  /** Many an editor is a frame within the form. */
  const onSentAround = (event: Event) => {
    if (!event.isTrusted || !contains(event.target as Node, window.frameElement!)) return;
    const onlyLooks = event.type === 'formdata' && isTyping && document.hasFocus();
    for (const [field, text] of persons) handOver(field, text, event, onlyLooks ? undefined : requestsAround);
  };

  /** Most pages do not ask before they are left. A person knows what they leave; an agent does not. */
  const onLeave = (event: Event) => {
    // What the agent's own step has handed over leads on from here, often before anybody can tell that it was sent.
    const isUnderWay = ({ handed }: PersonsText) => handed !== undefined && handed.at.at(-1)! > takenAt;
    const mayBeLost = [...persons].some(([field, text]) => !isUnderWay(text) && isUnsent(field));
    if (hand === 'agent' && mayBeLost) event.preventDefault();
  };

  const listen = () => {
    for (const type of ['keydown', 'keypress', 'keyup'] as const) addEventListener(type, onKey, { capture: true });
    for (const type of ['compositionstart', 'compositionupdate'])
      addEventListener(type, onComposition, { capture: true });
    addEventListener('pointerdown', onPointer, { capture: true });
    addEventListener('beforeinput', onBeforeInput, { capture: true });
    addEventListener('input', onInput, { capture: true });
    addEventListener('beforeunload', onLeave);
    addEventListener('blur', onFocusGone);
    addEventListener('focusin', onFocus, { capture: true });
    if (window !== top)
      for (const type of ['keydown', 'input', 'mousedown']) addEventListener(type, onFrame, { capture: true });
    for (const type of ['submit', 'formdata']) {
      addEventListener(type, onSent, { capture: true });
      if (window.frameElement) window.parent.addEventListener(type, onSentAround, { capture: true });
    }
  };
  listen();
  new MutationObserver(listen).observe(document, { childList: true }); // a page that writes itself anew ends them all
  // A password that the browser has filled in was never typed.
  const NO_TEXT = /^(submit|button|reset|image|checkbox|radio|range|color|file)$/i;
  const noteOldTypes = new MutationObserver((changes) => {
    for (const { target, oldValue } of changes)
      if (target instanceof HTMLInputElement && !NO_TEXT.test(oldValue ?? '')) typedInto.add(target);
  });
  noteOldTypes.observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true });
  addEventListener('pageshow', ({ persisted }) => persisted && [...persons.keys()].some(isUnsent) && touch('person'));

  /** A frame of another site forgets it with the focus. */
  let lastFocused: Element | undefined;
  const take = () => {
    touch('taken over');
    const field = document.hasFocus() ? focused() : (lastFocused ?? focused());
    if (isStillAway()) lender = { field: field ?? document.documentElement, isAway };
    else if (field && handsIn(field)?.take()) lender = { field };
    else if (touchedAt !== undefined) {
      const isTheirs = field && takesText(field) && (isUnsent(field) || performance.now() - touchedAt < ABSENT_MS);
      const selection = getSelection();
      const range =
        field && !isControl(field) && selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
      lender = isTheirs ? { field, range } : undefined;
    }
    [hand, touchedAt, takenAt, isAway] = ['agent', undefined, performance.now(), false];
    return lender !== undefined;
  };
  const hands: Hands = {
    take,
    giveBack() {
      typedByPerson();
      return lender && restore(lender);
    },
    noteAway() {
      touchedByPerson();
      isAway = true;
      if (!lender?.isAway || isStillAway()) lender = undefined; // else keys still come here
    },
    comeBack() {
      take();
      const field = hands.giveBack();
      lender = field && { field, isAway: true };
      return field;
    },
    release() {
      [lender, isAway] = [undefined, false];
    },
    aimAt(field) {
      take();
      aim = field ? { field, taken: 0, isLost: false } : undefined;
      chosen = field ?? undefined;
    },
    aimAtFocus(kind) {
      if (hands.keepsFocus(kind)) return false;
      hands.aimAt(focused());
      return true;
    },
    isAimed,
    taken() {
      isAimed(); // it may have been drawn anew at the last letter
      return aim?.taken;
    },
    holdsUnsent: () => [...persons.keys()].some(isUnsent),
    keepsFocus(kind) {
      const field = focused();
      if (!field || !document.hasFocus()) return false;
      const isChosen = chosen !== undefined && contains(field, chosen);
      const isLent = lender?.field === field && takesText(field) && !isChosen; // a frame tells for itself
      const isPlaced = field !== left && (takesText(field) || field !== get(document, 'body'));
      if (touchedAt === undefined ? isLent : isPlaced) return true;
      return hands.isUnsent(field) && (kind === 'key' || !isChosen);
    },
    isSearch,
    isUnsent: (field) => nearby(persons, field).some(isUnsent),
    hasTakenTyping: (field) => typedInto.has(field),
    own(field, botId, standing, text = '') {
      const isEmpty = standing === 'replaced' || textOf(field).trim() === '';
      const isOwn = hands.botOf(field) === botId;
      const isOthers = isPersons(field) || nearby(bots, field).some((other) => bots.get(other)!.botId !== botId);
      if (!isEmpty && (isOthers || (standing === 'kept' && !isOwn))) return void bots.delete(field);
      if (isEmpty) for (const own of nearby(persons, field)) persons.delete(own);
      for (const old of bots.keys()) if (!get(old, 'isConnected')) bots.delete(old);
      const old = letters(textOf(field));
      const isToGo = standing === 'replaced' && !isOwn && !letters(text).includes(old);
      bots.set(field, { botId, replaced: isToGo ? old : undefined });
    },
    botOf(field) {
      const own = bots.get(field);
      if (!own) return undefined;
      const now = letters(textOf(field));
      const isReplaced = own.letters !== undefined || own.replaced === undefined || !now.includes(own.replaced);
      const isCompleted = own.letters !== '' && now.startsWith(own.letters ?? now); // "São" by "São Paulo"
      if (isReplaced && (isCompleted || own.letters === now)) own.letters = now;
      else bots.delete(field);
      return bots.get(field)?.botId;
    },
  };
  Object.assign(globalThis, { evuHands: hands });
};
