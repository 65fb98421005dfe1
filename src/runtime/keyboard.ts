/**
 * What sets an agent's hands apart from the person's, see `page/hands`: letters on the number pad, and a mouse that is
 * turned. No device has either, and pages do not mind.
 */
export const AGENTS_KEY = { isKeypad: true };
export const AGENTS_TWIST = 359;
/** A key of the person's that we press again: as if it stood at the right, where no key has a twin but Shift and its like. */
export const BROUGHT_KEY = { location: 2 };

/** Keys as the browser's protocol wants them. */
export const keys = {
  Control: { windowsVirtualKeyCode: 17 },
  Backspace: { windowsVirtualKeyCode: 8 },
  Enter: { windowsVirtualKeyCode: 13, text: '\r' },
  Escape: { windowsVirtualKeyCode: 27 },
  Tab: { windowsVirtualKeyCode: 9 },
  /** Ctrl+A, or Cmd+A. */
  SelectAll: {
    windowsVirtualKeyCode: 65,
    key: 'a',
    code: 'KeyA',
    modifiers: process.platform === 'darwin' ? 4 : 2,
    commands: ['selectAll'],
  },
  /** Ctrl+End, or Cmd+Down. */
  TextEnd: {
    ...(process.platform === 'darwin'
      ? { windowsVirtualKeyCode: 40, key: 'ArrowDown', code: 'ArrowDown', modifiers: 4 }
      : { windowsVirtualKeyCode: 35, key: 'End', code: 'End', modifiers: 2 }),
    commands: ['moveToEndOfDocument'],
  },
};

/** The characters of an American keyboard from a key's number on, without and with Shift. */
const keyRows: [number, ...string[]][] = [
  [48, '0123456789', ')!@#$%^&*('],
  [65, 'abcdefghijklmnopqrstuvwxyz', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'],
  [186, ';=,-./`', ':+<_>?~'],
  [219, "[\\]'", '{|}"'],
  [32, ' '],
];
/** Pages that let only some keys through know them by this number. */
export const keyNumberOf = (character: string): number | undefined => {
  for (const [first, ...rows] of keyRows)
    for (const row of rows) if (row.includes(character)) return first + row.indexOf(character);
  return undefined;
};
