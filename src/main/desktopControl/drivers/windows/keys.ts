import { own } from '@halvek/shared/values';
import { badKey } from '../scripted.ts';
import { modifierOf, splitCombo } from '../combo.ts';

const VK_MODS = { ctrl: 17, alt: 18, shift: 16, super: 91 };

// prettier-ignore
const VK_KEYS: Record<string, number> = {
  enter: 13, return: 13, esc: 27, escape: 27, tab: 9, backspace: 8, space: 32, delete: 46, del: 46, insert: 45,
  home: 36, end: 35, pageup: 33, pagedown: 34, left: 37, up: 38, right: 39, down: 40,
  ...Object.fromEntries(Array.from({ length: 24 }, (_, index) => [`f${index + 1}`, 112 + index])),
};

export const toWindowsVk = (combo: string) => {
  const { modifiers, key: name } = splitCombo(combo.toLowerCase());
  const alone = modifierOf(name);
  const key = /^[a-z0-9]$/.test(name) ? name.toUpperCase().charCodeAt(0) : alone ? VK_MODS[alone] : own(VK_KEYS, name);
  if (!key) throw badKey(name, 'F24');
  return { mods: modifiers.map((modifier) => VK_MODS[modifier]), key };
};

const SEND_KEYS: Record<string, string> = { '\n': '{ENTER}', '\t': '{TAB}', '\r': '' };

/** So that SendKeys types the text, and takes none of it for a modifier or a key's name. */
export const escapeSendKeys = (text: string): string =>
  text.replace(/[+^%~(){}[\]\n\t\r]/g, (sign) => SEND_KEYS[sign] ?? `{${sign}}`);
