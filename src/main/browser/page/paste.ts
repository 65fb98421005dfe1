import type { BoxInFocus } from './contract.ts';

export const linesOf = (box: Element | null): BoxInFocus => {
  const { HTMLElement, HTMLInputElement, HTMLTextAreaElement } = box?.ownerDocument.defaultView ?? window; // a frame's own
  if (box instanceof HTMLInputElement) return 'line';
  if (box instanceof HTMLTextAreaElement || document.designMode === 'on') return 'lines';
  if (!(box instanceof HTMLElement)) return 'unknown';
  const isEditable = getComputedStyle(box).getPropertyValue('-webkit-user-modify').startsWith('read-write');
  if (!isEditable) return 'unknown';
  return box.ariaMultiLine === 'false' ? 'line' : 'lines'; // of a paste, a field of tags makes one, and suggests nothing
};

/**
 * Puts a text where the cursor is, as a paste does: typed, its line breaks would be the Enter key, which sends a message
 * or begins the next point of a list. False when nothing has come of it. `until` is when nobody waits for it any more.
 */
export const paste = async (focused: () => Element | null, text: string, until: number): Promise<boolean> => {
  const PATIENCE_MS = 1000;
  const box = focused();
  const isLate = Date.now() > until; // the page was frozen
  if (!box || box instanceof HTMLInputElement || isLate) return false;
  if (!text) return true; // what it replaces is selected, and goes by a key
  // A code editor draws its text beside a hidden box, and a field of tags a label: both empty the box at once. What else
  // changes there is no answer.
  const close = (words: string) => words.replace(/[\s\u200B]+/g, '');
  const lastWords = close(text.trimEnd().replace(/^.*[\r\n]/s, '')).slice(-20);
  const around = box.parentElement?.parentElement ?? box.getRootNode(); // it may lie at the top of a shadow root
  const timesShown = () => close(around.textContent ?? '').split(lastWords).length;
  const editContext: { text: string } | undefined = Reflect.get(box, 'editContext');
  const ownText = () => (box instanceof HTMLTextAreaElement ? box.value : (editContext?.text ?? box.innerHTML));
  const held = () => `${timesShown()} ${ownText()}`;
  const before = held();
  const lines = text.split(/\r?\n/);
  /** Whether the page's own editor takes it. */
  const offer = (html = ''): boolean => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    if (html) clipboardData.setData('text/html', html);
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true });
    return !box.dispatchEvent(event);
  };
  // Of lines, many editors make a single paragraph, although Enter begins a new one there. They make lists of Markdown, but
  // not if they are given HTML. That loses tabs and indents, and a line break at the beginning. Of these two, one would ask
  // what to do with it, and the other begin with an empty line.
  const PLAIN = /^\s*([-*+>]|#+|\d+[.)]) |\*\*|`|\]\(|\t|^ /m;
  const isOfParagraphs =
    lines[0] && box.matches(':not(.jodit-wysiwyg,.sun-editor-editable):has(> p)') && !PLAIN.test(text);
  const paragraph = document.createElement('p');
  const toHtml = (line: string, at: number) => {
    paragraph.textContent = line.replace(/ (?= )/g, '\u00A0');
    // The first goes on where the cursor is. Without an attribute, some editors see only plain text in the others.
    return at === 0 ? paragraph.innerHTML : `<p style="">${paragraph.innerHTML || '<br>'}</p>`;
  };
  const isTaken = lines.length > 1 && isOfParagraphs && offer(lines.map(toHtml).join(''));
  if (!isTaken && !offer() && !editContext) {
    // Where no element may be, the browser would put each line into one.
    const isPlain = (box as HTMLElement).contentEditable === 'plaintext-only';
    const inner = box.ownerDocument;
    return (isPlain ? lines : [text]).every((line, at) => {
      const isOnItsLine = at === 0 || inner.execCommand('insertLineBreak');
      return isOnItsLine && (!line || inner.execCommand('insertText', false, line));
    });
  }
  // The page's own editor puts it in, some a little later, and some into new boxes in place of this one or behind it.
  const isUnheard = () => box.isConnected && box === focused() && held() === before;
  for (const end = Date.now() + PATIENCE_MS; isUnheard();) {
    if (Date.now() > end) return false;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return true;
};
