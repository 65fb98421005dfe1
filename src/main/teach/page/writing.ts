import type { textEdit as TextEdit } from './textEdit.ts';

interface Text {
  /** As the person found it. */
  before: string;
  /** At the last report. */
  after: string;
  isReported: boolean;
  /** All of it was selected, or gone, before the last of the new one was typed. */
  isCleared: boolean;
  /** As the person's last key left it, before the page did anything with it. */
  left: string;
  lastKey: string;
  /** What the page has taken out of the box, as many do with each address of a mail: it becomes a label. */
  taken: string;
  /** The sign at which it did so, if any. */
  takenAt?: string;
}

/** By which an editor can take its text without any element that holds it. */
interface EditContext extends EventTarget {
  text: string;
  selectionStart: number;
  selectionEnd: number;
  attachedElements(): Element[];
}

export type Writing = ReturnType<typeof writing>;

/** What the person has written into the boxes of the page. Fields may take what they hold from them, or change it. */
export const writing = (textEdit: typeof TextEdit, heldTextOf: (box: Element) => string) => {
  const HINT_MAX = 200;
  const texts = new WeakMap<Element, Text>();
  /** Since their last report. */
  const edited = new Set<Element>();

  /** Many an editor is a frame. */
  const writtenIn = (box: Element) => ((box as HTMLIFrameElement).contentDocument?.body ?? box) as HTMLElement;
  const contextOf = (box: Element): EditContext | undefined => Reflect.get(box, 'editContext');
  const valueOf = (box: Element): string | undefined => (box as HTMLInputElement).value ?? contextOf(box)?.text;
  /** Costs no layout, but knows no lines in an editor. */
  const plainIn = (box: Element): string => valueOf(box) ?? writtenIn(box).textContent;
  const textIn = (box: Element): string => valueOf(box) ?? writtenIn(box).innerText;
  /** An editor can hold a hint of its own, and a code editor its text elsewhere. That costs a layout. */
  const isEmpty = (box: Element) => plainIn(box).length <= HINT_MAX && !heldTextOf(box).trim();
  /** Many a page sets what was typed in another form. */
  const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase();
  /** As a search is, from "ann" to "anna" or back. Numbers tell nothing. */
  const isRefined = (before: string, after: string) => {
    const [short, long] = [before, after].map(lettersOf).sort((a, b) => a.length - b.length) as [string, string];
    return /\p{L}/u.test(short) && long.startsWith(short);
  };
  /** What the next letter takes the place of. */
  const isAllSelected = (box: Element) => {
    const { selectionStart: start, selectionEnd: end } = contextOf(box) ?? (box as HTMLInputElement);
    const value = valueOf(box);
    if (value !== undefined) {
      const held = heldTextOf(box);
      if (held === value) return start === 0 && end === value.length;
      return lettersOf(held) === lettersOf(value.slice(start!, end!)); // many a code editor has a box that only takes the keys
    }
    const { ownerDocument, innerText } = writtenIn(box);
    const selection = ownerDocument.getSelection();
    return !selection?.isCollapsed && String(selection).trim() === innerText.trim();
  };

  const begun = (box: Element, before: string): Text => {
    const text = { before, after: before, isReported: false, isCleared: false, left: before, lastKey: '', taken: '' };
    texts.set(box, text);
    return text;
  };
  /** As the person finds the box. */
  const meet = (box: Element): Text => {
    const known = texts.get(box);
    if (known && edited.has(box)) return known;
    const now = heldTextOf(box);
    return known && lettersOf(known.after) === lettersOf(now) ? known : begun(box, now);
  };
  const noteTaken = (box: Element, text: Text) => {
    const now = plainIn(box);
    const gone = text.left.endsWith(now) ? text.left.slice(0, text.left.length - now.length) : '';
    const sign = /[,;\s]$/.exec(gone)?.[0];
    if (!gone.trim() || (now.trim() && !sign)) return;
    text.taken += gone;
    text.takenAt = sign ?? (/^[,; ]$/.test(text.lastKey) ? text.lastKey : '');
    text.left = now;
  };

  const heed = (box: Element): void => {
    const text = texts.get(box);
    if (text) text.left = plainIn(box);
  };
  const heedContext = ({ target }: Event) => (target as EditContext).attachedElements().forEach(heed);

  /** What has become of the text of a box. */
  const read = (box: Element) => {
    const text = texts.get(box);
    if (text && edited.has(box)) noteTaken(box, text);
    const isText = !(box instanceof HTMLInputElement) || /^(text|search)$/.test(box.type);
    const kind = !isText ? 'value' : box instanceof HTMLInputElement ? 'line' : 'lines';
    const { before, taken, takenAt, isCleared } = text ?? { before: '', taken: '', isCleared: true };
    return { ...textEdit(before, taken + textIn(box), { isCleared, kind }), takenAt };
  };

  return {
    edited,
    isEmpty,
    meet,
    read,
    /** Before a key changes the box. */
    begin(box: Element, key = ''): void {
      const text = meet(box);
      if (edited.has(box)) noteTaken(box, text);
      else text.left = plainIn(box);
      text.isCleared ||= isEmpty(box) || isAllSelected(box);
      text.lastKey = key;
      edited.add(box);
      contextOf(box)?.addEventListener('textupdate', heedContext, { capture: true }); // no element hears of it
    },
    /** The box has got another value without a key, as from a calendar or a list of the browser's own. */
    pick(box: Element): void {
      const text = texts.get(box) ?? begun(box, (box as HTMLInputElement).defaultValue);
      text.isCleared = true;
      edited.add(box);
    },
    /** Once the box has changed, before the page hears of it. */
    heed,
    /** Ends with `read`, and from now on a change is another one. */
    report(box: Element) {
      const change = read(box);
      const text = texts.get(box);
      const again = text?.isReported ?? false;
      const after = heldTextOf(box);
      const refines = text !== undefined && isRefined(text.after, after);
      if (text) Object.assign(text, { after, isReported: true });
      edited.delete(box);
      return { ...change, again, refines };
    },
    /** The page has sent its text. */
    forget(box: Element): void {
      texts.delete(box);
      edited.delete(box);
    },
  };
};
