import type { Hands, StrayKey, Touch } from '../contract.ts';
import type { Fields } from './fields.ts';

export type Frames = ReturnType<typeof frames>;

/** What the person does in the frames of a page, of which the page itself hears nothing, and their keys on the way there. */
export const frames = ({ get, takesText, focused }: Fields, touch: (what: Touch) => void) => {
  /** What is pressed without a change to any field. */
  const PRESSED = 'a[href],button,summary,input,[role=button],[role=link],[role=option],[role=tab],[role^=menuitem]';
  const touchFrame = (how: 'text' | 'press', inner: Window | null = window) => {
    let outer = inner;
    while (outer && outer.parent !== outer && outer.parent !== top) outer = outer.parent;
    let place = top!.length - 1;
    while (place >= 0 && top![place] !== outer) place--;
    touch(`${how} in frame ${place} of ${top!.length}`);
  };
  /** Where a frame may run no scripts, ours hear nothing either. Some editors are such frames. */
  const silentFrames = new MutationObserver(([change]) => {
    const inner = change!.target.ownerDocument;
    const field = inner && (get(inner, 'activeElement') as HTMLElement | null);
    if (field && get(field, 'isContentEditable')) touchFrame('text', inner.defaultView);
  });
  /** Of the key that is down. What it writes comes with the number of the sign, by which "." would be the key Delete. */
  let keyNumber = 0;

  return {
    /** Whoever follows the person's steps in the page hears nothing else of those in this frame. */
    tell: (event: Event) => {
      const [at] = event.composedPath();
      if (!(at instanceof Element)) return;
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
    },
    onBlur: () => {
      const frame = focused();
      if (!frame || !Element.prototype.matches.call(frame, 'iframe[sandbox]:not([sandbox~=allow-scripts i])')) return;
      const inner = get(frame as HTMLIFrameElement, 'contentDocument');
      if (inner) silentFrames.observe(inner, { subtree: true, childList: true, characterData: true });
    },
    /** Those of a frame, which alone sees the keys that go there. */
    handsIn: (frame: Element): Hands | undefined => {
      try {
        return Reflect.get((frame as HTMLIFrameElement).contentWindow ?? {}, 'evuHands');
      } catch {
        return undefined; // another site's
      }
    },
    /**
     * Only the app can lead a key into a frame of another site. Until that has taken one, all go this way. What a key writes
     * is told by its second event: an accent can have come before it.
     */
    sendKey: (event: KeyboardEvent) => {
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
    },
  };
};
