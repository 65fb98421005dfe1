/** "begun": only a word of the text begins so, as where half a name has found the whole one. */
export type Bearing = 'whole' | 'first' | 'within' | 'begun';

/** How a text of the page bears a value. An amount is one word: "1250.00" bears no "1250". It also runs in pages, as text. */
export const bearing = (
  text: string,
  isValue: (words: string) => boolean,
  begins: (word: string) => boolean = () => false,
): Bearing | null => {
  const RUN = 6;
  const words = text.match(/[\p{L}\p{N}\p{M}]+(?:[.,]\p{N}+)*/gu) ?? [];
  if (isValue(words.join(' '))) return 'whole';
  const isNumber = (word: string) => /^\p{N}/u.test(word);
  const isLaterNumber = (word: string, at: number) => isNumber(word) && words.slice(0, at).some(isNumber); // such as a total
  for (const [from, word] of words.entries())
    for (let to = from + 1; to <= Math.min(words.length, from + RUN); to++)
      if (!isLaterNumber(word, from) && isValue(words.slice(from, to).join(' ')))
        return from === 0 ? 'first' : 'within';
  return words.some(begins) ? 'begun' : null;
};
