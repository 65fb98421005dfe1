type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>;

/** As terminals have it since the VT220, which had no keys for some of them. */
const CONTROLS: Record<string, string> = { '2': '\0', '8': '\x7f', '/': '\x1f' };
const controlOf = (key: string): string => {
  if (/^[3-7]$/.test(key)) return String.fromCharCode(Number(key) + 24);
  return CONTROLS[key] ?? (/[@-~]/.test(key) ? String.fromCharCode(key.charCodeAt(0) % 32) : '');
};

/** Digits and signs, and the letters that only some Latin keyboards have: a Spanish "º" or a Swedish "å". */
const SIGN = /^[!-@[-`{-~\xa1-\u024f]$/;

/**
 * What Ctrl or Alt with such a key sends, by what the key says: on a Brazilian keyboard, "]" lies where others have a "\",
 * which ends the program. It may be nothing; undefined for all other keys.
 */
export const chordOf = ({ key, ctrlKey, altKey, metaKey }: Key): string | undefined => {
  if (metaKey || ctrlKey === altKey) return undefined; // both are AltGr on Windows, which writes
  if (ctrlKey && key === 'Dead') return '';
  if (!SIGN.test(key)) return undefined;
  return ctrlKey ? controlOf(key) : `\x1b${key}`;
};
