import { DesktopError } from '../contract.ts';

type Modifier = 'ctrl' | 'alt' | 'shift' | 'super';

const MODIFIERS = new Map<string, Modifier>([
  ['ctrl', 'ctrl'],
  ['control', 'ctrl'],
  ['alt', 'alt'],
  ['shift', 'shift'],
  ...['super', 'win', 'meta', 'cmd'].map((word) => [word, 'super'] as const),
]);

export const modifierOf = (word: string) => MODIFIERS.get(word.toLowerCase());

/** "Ctrl + Shift+t": every name but the last is a modifier. The key stays as it was written. */
export const comboWords = (combo: string) => {
  const names = combo.split('+').flatMap((name) => name.trim() || []);
  const key = names.pop();
  if (!key) throw new DesktopError('BAD_KEY', 'Empty key combo.');
  return { modifiers: names, key };
};

/** Splits keys such as "ctrl+shift+t", with the modifiers that every system has. */
export const splitCombo = (combo: string): { modifiers: Modifier[]; key: string } => {
  const { modifiers: names, key } = comboWords(combo);
  const modifiers = names.map((name) => {
    const modifier = modifierOf(name);
    if (modifier) return modifier;
    throw new DesktopError('BAD_KEY', `"${name.toLowerCase()}" is not a valid modifier (use ctrl, alt, shift, super).`);
  });
  return { modifiers, key };
};
