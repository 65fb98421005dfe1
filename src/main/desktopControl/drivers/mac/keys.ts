import { own } from '@halvek/shared/values';
import { DesktopError } from '../../contract.ts';
import { badKey } from '../scripted.ts';
import { comboWords } from '../combo.ts';

// prettier-ignore
const MAC_MODS: Record<string, string> = {
  ctrl: 'control down', control: 'control down', alt: 'option down', option: 'option down', shift: 'shift down',
  cmd: 'command down', command: 'command down', super: 'command down', win: 'command down', meta: 'command down',
};

// prettier-ignore
const MAC_KEYCODES: Record<string, number> = {
  enter: 36, return: 36, tab: 48, space: 49, backspace: 51, esc: 53, escape: 53, delete: 117, del: 117,
  home: 115, end: 119, pageup: 116, pagedown: 121, left: 123, right: 124, down: 125, up: 126,
  f1: 122, f2: 120, f3: 99, f4: 118, f5: 96, f6: 97, f7: 98, f8: 100, f9: 101, f10: 109, f11: 103, f12: 111,
};

/** As System Events takes it: a named key by its code, a letter or digit as itself. */
export const toMacKey = (combo: string) => {
  const { modifiers, key } = comboWords(combo.toLowerCase());
  const mods = modifiers.map((word) => {
    const mod = own(MAC_MODS, word);
    if (!mod) throw new DesktopError('BAD_KEY', `"${word}" is not a valid modifier (use cmd, ctrl, alt, shift).`);
    return mod;
  });
  const code = own(MAC_KEYCODES, key) ?? null;
  if (code === null && !/^[a-z0-9]$/.test(key)) throw badKey(key, 'F12');
  return { mods, code, char: code === null ? key : null };
};
