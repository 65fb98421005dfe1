import { isTyped } from '@halvek/shared/terminalReport';
import type { Terminal } from '@xterm/xterm';

/** The left button, as a program with a mouse of its own is told of it: pressed (M) or released (m) in a cell. */
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const BUTTON = /^\x1b\[<0;(\d+;\d+)([Mm])$/;
/** Two presses are then one double click. */
export const DOUBLE_CLICK_MS = 500;
/** Claude Code answers within 0.2 s, and later on a busy machine. */
const ANSWER_MS = 5_000;

const copy = async (base64: string) => {
  const bytes = Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0));
  await navigator.clipboard.writeText(new TextDecoder().decode(bytes));
};

/**
 * Copies what the person has marked in a program with a mouse of its own, and the program hands to its terminal for that:
 * it has no other way where no program for the clipboard is installed. Without a mark just before, it stays as it is: any
 * file that is shown can say the same. Nor is a program ever told what the clipboard holds.
 */
export const copyMarkedText = (terminal: Terminal): void => {
  let press = { cell: '', at: -Infinity };
  let isDouble = false;
  let markedAt = -Infinity;
  terminal.onData((data) => {
    const [, cell, action] = BUTTON.exec(data) ?? [];
    const now = performance.now();
    if (isTyped(data)) markedAt = -Infinity; // what comes from now on can be the answer to that
    if (!cell) return;
    if (action === 'M') {
      isDouble = cell === press.cell && now - press.at < DOUBLE_CLICK_MS;
      press = { cell, at: now };
    }
    if (isDouble || cell !== press.cell) markedAt = now;
  });
  terminal.parser.registerOscHandler(52, (data) => {
    const [, text] = /^(?:\w*c\w*)?;([\w+/=]+)$/.exec(data) ?? [];
    if (!text || performance.now() - markedAt > ANSWER_MS) return true;
    markedAt = -Infinity;
    copy(text).catch(() => {}); // it is no such text, or the person has left the window
    return true;
  });
};
