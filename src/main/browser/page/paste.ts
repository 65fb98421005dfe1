import type { BoxInFocus } from './contract.ts';

export const linesOf = (box: Element | null): BoxInFocus => {
  if (box instanceof HTMLInputElement) return 'line';
  if (box instanceof HTMLTextAreaElement || document.designMode === 'on') return 'lines';
  if (!(box instanceof HTMLElement)) return 'unknown';
  const isEditable = getComputedStyle(box).getPropertyValue('-webkit-user-modify').startsWith('read-write');
  return isEditable ? 'lines' : 'unknown';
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
  // A code editor draws its text beside a hidden box, which it empties at once. What else changes there is no answer.
  const close = (words: string) => words.replace(/[\s\u200B]+/g, '');
  const lastWords = close(text.trimEnd().replace(/^.*[\r\n]/s, '')).slice(-20);
  const timesShown = () => close(box.parentElement?.parentElement?.textContent ?? '').split(lastWords).length;
  const held = () => (box instanceof HTMLTextAreaElement ? `${timesShown()} ${box.value}` : box.innerHTML);
  const before = held();
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true });
  if (box.dispatchEvent(event)) return document.execCommand('insertText', false, text);
  // The page's own editor puts it in, some a little later, and some into new boxes in place of this one or behind it.
  const isUnheard = () => box.isConnected && box === focused() && held() === before;
  for (const end = Date.now() + PATIENCE_MS; isUnheard();) {
    if (Date.now() > end) return false;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return true;
};
