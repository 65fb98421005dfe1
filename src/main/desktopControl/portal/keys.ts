import { comboWords } from '../drivers/combo.ts';

// prettier-ignore
const KEY_NAMES = new Map(Object.entries({
  ctrl: 'Control_L', control: 'Control_L', alt: 'Alt_L', shift: 'Shift_L',
  super: 'Super_L', meta: 'Super_L', win: 'Super_L', cmd: 'Super_L',
  enter: 'Return', return: 'Return', esc: 'Escape', escape: 'Escape', tab: 'Tab', space: 'space',
  backspace: 'BackSpace', delete: 'Delete', del: 'Delete', insert: 'Insert',
  home: 'Home', end: 'End', pageup: 'Prior', pagedown: 'Next', up: 'Up', down: 'Down', left: 'Left', right: 'Right',
}));

const keysymName = (word: string): string => {
  const lower = word.toLowerCase();
  if (/^f([1-9]|1\d|2[0-4])$/.test(lower)) return word.toUpperCase();
  return KEY_NAMES.get(lower) ?? (word.length === 1 ? lower : word);
};

/** The names of the keysyms, in the order in which they are pressed. The helper refuses one that it cannot find. */
export const toPortalKeys = (combo: string): string[] => {
  const { modifiers, key } = comboWords(combo);
  return [...modifiers, key].map(keysymName);
};
