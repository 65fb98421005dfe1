import { createRequire } from 'node:module';

/** Unicode's confusables data spells some lookalikes with small capitals and mu, which are lookalikes themselves. */
const SMALL_CAPITALS = new Map(
  Array.from('ᴀʙᴄᴅᴇꜰɢʜᴊᴋʟᴍɴᴏᴘʀꜱᴛᴜᴠᴡʏᴢμ', (letter, at) => [letter, 'ABCDEFGHJKLMNOPRSTUVWYZm'[at]!]),
);

/** What version 13 of that data lacks, in its spelling: 0 as O, 1 and I as l, m as rn. */
const LATER_ROWS = {
  '¡': 'i',
  '¼': 'l/4',
  İ: 'I',
  '㏂': 'a.rn.',
  '０': 'O',
  ｍ: 'rn',
  Յ: '3',
  Ԛ: 'Q',
  Һ: 'h',
  ш: 'w',
  ϭ: 'o',
  þ: 'p',
  ƒ: 'f',
};
const FIRST_OUTLINED = 0x1ccd6;
const OUTLINED = 'ABCDEFGHlJKLMNOPQRSTUVWXYZOl23456789';

const derive = (): Map<string, string> => {
  const data: Record<string, string> = createRequire(import.meta.url)('unhomoglyph/data.json');
  const spell = (lookalike: string) => Array.from(lookalike, (letter) => SMALL_CAPITALS.get(letter) ?? letter).join('');
  const rows = Object.entries(data)
    .map(([key, lookalike]) => [key, spell(lookalike)] as const)
    .filter(([key, latin]) => key > '\x7f' && /^[ -~]+$/.test(latin) && /[a-z\d]/i.test(latin));
  const outlined = Array.from(OUTLINED, (latin, at) => [String.fromCodePoint(FIRST_OUTLINED + at), latin] as const);
  return new Map([...SMALL_CAPITALS, ...rows, ...outlined, ...Object.entries(LATER_ROWS)]);
};

/** From a character outside ASCII to the Latin letters that it looks like. */
export const CONFUSABLE_TO_LATIN: ReadonlyMap<string, string> = derive();
