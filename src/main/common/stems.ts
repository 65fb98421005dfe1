/** The same word in its forms, English and Portuguese: "trains" and "train", "exportação" and "exportados". */

const SINGULARS: [RegExp, string][] = [
  [/[oa]es$/, 'ao'],
  [/ais$/, 'al'],
  [/eis$/, 'el'],
  [/ens$/, 'em'],
  [/ies$/, 'y'],
  [/(?<=.us|ss|[xz]|[cs]h)es$/, ''],
  [/(?<=[^isu])s$/, ''],
];
/** Longest first. */
const ENDINGS =
  /(?<=.{4})(?:ization|izacao|ation|mente|ment|acao|icao|ando|endo|indo|aram|eram|iram|ing|ion|ad[ao]|id[ao]|cao|ied|al|el|ed|er|ly|ar|ir|am|em)$/;

const stemOf = (word: string): string => {
  const plural = SINGULARS.find(([ending]) => word.length > 3 && ending.test(word));
  const singular = plural ? word.replace(...plural) : word;
  return singular
    .replace(ENDINGS, '')
    .replace(/(?<=.{4})[aeo]$/, '')
    .replace(/([b-df-hj-np-tv-z])\1$/, '$1'); // "planning"
};

/** Each once, with a word that it was found in. */
export const stemsOf = (text: string): Map<string, string> => {
  const plain = text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/\b([eE])-(?=\p{L})/gu, '$1'); // "e-mail"
  const words =
    plain
      .replace(/(?<=\p{Ll})(?=\p{Lu})/gu, ' ')
      .toLowerCase()
      .match(/[\p{L}\p{N}]{2,}/gu) ?? [];
  return new Map(words.map((word) => [stemOf(word), word]));
};
