/** Key combinations and text, as xdotool and wtype take them. */
import { DesktopError } from '../../contract.ts';
import { modifierOf, splitCombo } from '../combo.ts';

const KEYSYMS = new Map(
  Object.entries({
    enter: 'Return',
    return: 'Return',
    esc: 'Escape',
    escape: 'Escape',
    tab: 'Tab',
    backspace: 'BackSpace',
    space: 'space',
    delete: 'Delete',
    del: 'Delete',
    insert: 'Insert',
    home: 'Home',
    end: 'End',
    pageup: 'Prior',
    pagedown: 'Next',
    up: 'Up',
    down: 'Down',
    left: 'Left',
    right: 'Right',
  }),
);
const LONE_MODIFIERS = { ctrl: 'Control_L', alt: 'Alt_L', shift: 'Shift_L', super: 'Super_L' };

/** xdotool runs these even after "--". No key's name begins like its families of commands. */
const XDOTOOL_COMMAND =
  /^(get|set_|window|mouse|behave|(search|selectwindow|help|version|click|key|keydown|keyup|type|exec|sleep)$)/i;

export const unknownKey = (key: string) => new DesktopError('BAD_KEY', `"${key}" is not the name of a key.`);

const codeName = (sign: string) => `U${sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`;

/** Of a letter in a text. */
export const keyOfAscii = (letter: string): string => ({ '\r': 'Return', '\t': 'Tab' })[letter] ?? codeName(letter);

const keysymOf = (key: string): string => {
  const modifier = modifierOf(key);
  if (modifier) return LONE_MODIFIERS[modifier];
  if (/^f([1-9]|1\d|2[0-4])$/i.test(key)) return key.toUpperCase();
  if (/^[^a-zA-Z\d]$/u.test(key)) return codeName(key);
  if (!/^\w+$/.test(key) || XDOTOOL_COMMAND.test(key)) throw unknownKey(key);
  return KEYSYMS.get(key.toLowerCase()) ?? key;
};

export const toXdoKey = (combo: string): string => {
  const { modifiers, key } = splitCombo(combo);
  // xdotool adds Shift for a capital, and "Ctrl+S" is meant as it stands on a menu.
  const isShortcut = modifiers.length > 0 && /^\p{L}$/u.test(key);
  return [...modifiers, keysymOf(isShortcut ? key.toLowerCase() : key)].join('+');
};

export const toWtypeArgs = (combo: string): string[] => {
  const { modifiers, key } = splitCombo(combo.toLowerCase());
  const alone = modifiers.length === 0 && modifierOf(key);
  const held = (alone ? [alone] : modifiers).map((name) => (name === 'super' ? 'logo' : name));
  return [
    ...held.flatMap((name) => ['-M', name]),
    ...(alone ? [] : ['-k', keysymOf(key)]),
    ...held.toReversed().flatMap((name) => ['-m', name]),
  ];
};
