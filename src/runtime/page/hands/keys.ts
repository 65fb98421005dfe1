import type { Hands, Touch } from '../contract.ts';
import type { Aim } from './aim.ts';
import type { Drafts } from './drafts.ts';
import type { Fields } from './fields.ts';
import type { Frames } from './frames.ts';

interface Parts {
  page: Fields;
  drafts: Drafts;
  aim: Aim;
  frames: Frames;
}

/** Whose hands are on this document, and where the person's next key goes when an agent has been at work meanwhile. */
export const keys = (
  agentsTwist: number,
  touch: (what: Touch) => void,
  { page: { get, contains, isControl, takesText, focused }, drafts, aim, frames }: Parts,
) => {
  /** Somebody who has only put the cursor into a field, and then done nothing for so long, does not mean to type there. */
  const ABSENT_MS = 60_000;

  /** Who has pressed a key or clicked last. */
  let hand: 'agent' | 'person' | undefined;
  /** Whose press the next click ends: the other's keys can come in between. */
  let isAgentsPress = false;
  /** When the person has, since an agent last began. */
  let touchedAt: number | undefined;
  /** Where the focus was when they did. */
  let left: Element | null = null;
  /** When an agent last began. */
  let takenAt = 0;
  /** What an agent has clicked or aimed at, since the person did anything. */
  let chosen: Element | undefined;
  /** The person's field, from which an agent has taken the focus: their next key still belongs there. */
  let lender: { field: Element; range?: Range | undefined; isAway?: boolean } | undefined;
  /** Whether they were last in a frame of another site. */
  let isAway = false;
  /** A frame of another site forgets it with the focus. */
  let lastFocused: Element | undefined;

  const touchedByPerson = () => {
    if (touchedAt === undefined) left = document.hasFocus() ? focused() : null;
    chosen = undefined;
    [hand, touchedAt, isAway] = ['person', performance.now(), false];
  };
  const typedByPerson = (key: 'key' | 'enter' = 'key') => {
    touch(key);
    touchedByPerson();
    aim.lose();
  };
  /** The window's keyboard can have come to the page itself meanwhile. To anything else there, the person has moved on. */
  const isStillAway = () => isAway && /^(i?frame|object|embed|body|html)$/.test(focused()?.localName ?? 'body');
  /** Gives the focus back, and tells to which field. */
  const restore = ({ field, range }: NonNullable<typeof lender>): Element | undefined => {
    get(field as HTMLElement, 'focus').call(field);
    if (focused() !== field) return undefined;
    if (range)
      getSelection()?.setBaseAndExtent(range.startContainer, range.startOffset, range.endContainer, range.endOffset);
    const inner = frames.handsIn(field);
    return inner ? inner.giveBack() : field;
  };

  /** Also in a shadow root, of which the selection itself tells only the host. It moves with what changes around it. */
  const selectedIn = (field: Element): Range | undefined => {
    const shadowRoots = [field.getRootNode()].filter((root) => root instanceof ShadowRoot);
    const [selected] = getSelection()?.getComposedRanges({ shadowRoots }) ?? [];
    if (!selected) return undefined;
    const range = new Range();
    range.setStart(selected.startContainer, selected.startOffset);
    range.setEnd(selected.endContainer, selected.endOffset);
    return range;
  };

  const take = (): boolean => {
    touch('taken over');
    const field = document.hasFocus() ? focused() : (lastFocused ?? focused());
    if (isStillAway()) lender = { field: field ?? document.documentElement, isAway };
    else if (field && frames.handsIn(field)?.take()) lender = { field };
    else if (touchedAt !== undefined) {
      const isTheirs =
        field && takesText(field) && (drafts.isUnsent(field) || performance.now() - touchedAt < ABSENT_MS);
      lender = isTheirs ? { field, range: isControl(field) ? undefined : selectedIn(field) } : undefined;
    }
    [hand, touchedAt, takenAt, isAway] = ['agent', undefined, performance.now(), false];
    return lender !== undefined;
  };
  const giveBack = (): Element | undefined => {
    typedByPerson();
    return lender && restore(lender);
  };
  const aimAt = (field: Element | null) => {
    take();
    aim.at(field);
    chosen = field ?? undefined;
  };
  const keepsFocus: Hands['keepsFocus'] = (kind) => {
    const field = focused();
    if (!field || !document.hasFocus()) return false;
    const isChosen = chosen !== undefined && contains(field, chosen);
    const isLent = lender?.field === field && takesText(field) && !isChosen; // a frame tells for itself
    const isPlaced = field !== left && (takesText(field) || field !== get(document, 'body'));
    if (touchedAt === undefined ? isLent : isPlaced) return true;
    return drafts.isUnsentAround(field) && (kind === 'key' || !isChosen);
  };

  /** An agent's step is another matter, see `onLeave`. */
  const losesText = () => hand === 'person' && drafts.losesText(touchedAt ?? 0);

  return {
    take,
    giveBack,
    noteAway: () => {
      touchedByPerson();
      isAway = true;
      if (!lender?.isAway || isStillAway()) lender = undefined; // else keys still come here
    },
    comeBack: () => {
      take();
      const field = giveBack();
      lender = field && { field, isAway: true };
      return field;
    },
    release: () => {
      [lender, isAway] = [undefined, false];
    },
    aimAt,
    aimAtFocus: (kind: Parameters<Hands['aimAtFocus']>[0]) => {
      if (keepsFocus(kind)) return false;
      aimAt(focused());
      return true;
    },
    keepsFocus,
    losesText,
    /** Before any hand was on it, a page types by itself. */
    writer: () => hand ?? (navigator.userActivation.hasBeenActive ? 'person' : undefined),

    onKey: (event: KeyboardEvent) => {
      if (!event.isTrusted) return;
      if (event.location === 3 && !event.code.startsWith('Numpad')) {
        hand = 'agent'; // see `AGENTS_KEY`
        return aim.onKey(event);
      }
      const isBrought = event.location === KeyboardEvent.DOM_KEY_LOCATION_RIGHT; // see `BROUGHT_KEY`
      const isOnItsWay = !isBrought && isStillAway();
      if (event.type === 'keypress' && !isBrought && (lender?.isAway || isOnItsWay)) return frames.sendKey(event);
      if (event.type !== 'keydown' || /^(Control|Shift|Alt|AltGraph|Meta|CapsLock)$/.test(event.key)) return;
      typedByPerson(event.key === 'Enter' && !event.shiftKey ? 'enter' : 'key');
      isAway = isOnItsWay;
      const [own, now] = [lender, focused()];
      // Where a password is asked for, an agent has left the rest to them.
      const isForPassword = now instanceof HTMLInputElement && now.type === 'password';
      if (own?.isAway && isBrought) return;
      if (isOnItsWay || (own?.isAway && (own.field === now || !isForPassword))) return frames.sendKey(event);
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
    },
    /** Only a person's text is put together so. Dictation and pickers of signs press no key. */
    onComposition: (event: Event) => {
      if (event.isTrusted) typedByPerson();
    },
    onPointer: (event: PointerEvent) => {
      if (!event.isTrusted) return;
      const [at] = event.composedPath();
      isAgentsPress = event.twist === agentsTwist;
      if (isAgentsPress) {
        hand = 'agent';
        chosen = at instanceof Element ? at : undefined;
        return;
      }
      touch('click');
      if (at instanceof Element && takesText(at)) touch('key'); // they are about to
      touchedByPerson();
      lender = undefined;
    },
    /** The second press of an agent's double click opens what is there, and is no click of its own: it could buy one more. */
    onClick: (event: MouseEvent) => {
      if (!event.isTrusted || event.detail !== 2 || !isAgentsPress) return;
      event.preventDefault();
      // Not at once: React Aria listens at the document for the click that ends a press, and else makes one itself.
      const stop = (heard: Event) => heard === event && heard.stopImmediatePropagation();
      get(document, 'documentElement').addEventListener('click', stop, { capture: true, once: true });
    },
    onFocus: (event: Event) => {
      const [field] = event.composedPath();
      lastFocused = field instanceof Element ? field : undefined;
    },
    onBlur: () => {
      if (lender?.isAway && touchedAt !== undefined && focused()?.localName === 'iframe')
        [lender, isAway] = [undefined, true];
    },
    /** Most pages do not ask before they are left. A person knows what they leave; an agent does not. */
    onLeave: (event: Event) => {
      if (hand === 'agent' && drafts.mayBeLost(takenAt)) event.preventDefault();
    },
  };
};
