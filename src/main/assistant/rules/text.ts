/** A sentence in two views of equal length: patterns read `text`, and what they find is cut out of `raw`. */
export interface Sentence {
  /** As it was said, but with single blanks: so no pattern can get lost in a run of them. */
  raw: string;
  /** In lower case, without accents. */
  text: string;
}

export const normalizeHalvekText = (raw: string): string =>
  raw.replace(/[A-Z]|[^\0-\x7f]/gu, (letter) => {
    const forms = [letter.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase(), letter.toLowerCase()];
    return forms.find(({ length }) => length === letter.length) ?? letter;
  });

export const sentenceOf = (said: string): Sentence => {
  const raw = said.replace(/\s+/g, ' ');
  return { raw, text: normalizeHalvekText(raw) };
};

export const slice = ({ raw, text }: Sentence, from: number, to?: number): Sentence => ({
  raw: raw.slice(from, to),
  text: text.slice(from, to),
});

/** The sentence without the first match of each pattern in turn. */
export const without = (sentence: Sentence, ...patterns: RegExp[]): Sentence =>
  patterns.reduce(({ raw, text }, pattern) => {
    const found = pattern.exec(text);
    if (!found) return { raw, text };
    const cut = (view: string) => view.slice(0, found.index) + view.slice(found.index + found[0].length);
    return { raw: cut(raw), text: cut(text) };
  }, sentence);

export const stripEdges = (sentence: Sentence): Sentence =>
  without(sentence, /^[ .,;!?¡¿"'`]+/, /(?<![ .,;!?"'`])[ .,;!?"'`]+$/);

const SEPARATOR = /;|,? (?:and then|and|then|e depois|e ai|e entao|depois|entao|e) /g;

interface Part {
  clause: Sentence;
  /** From there to the end of the sentence. */
  rest: Sentence;
}

/** Each only when it is asked for: to cut every rest out of a long text would take time that grows with its square. */
export function* splitClauses(sentence: Sentence): Generator<Part> {
  let from = 0;
  for (const separator of [...sentence.text.matchAll(SEPARATOR), null]) {
    const clause = stripEdges(slice(sentence, from, separator?.index));
    if (clause.text) yield { clause, rest: stripEdges(slice(sentence, from)) };
    if (separator) from = separator.index + separator[0].length;
  }
}

export const any = (...words: string[]): string => `(?:${words.join('|')})`;
/** One of the words with a blank after it, or nothing. */
export const maybe = (...words: string[]): string => `(?:${any(...words)} )?`;
/** One of the words with a blank before it, or nothing. */
export const maybeThen = (...words: string[]): string => `(?: ${any(...words)})?`;

/** Gives the named groups of a match; null when the pattern does not fit. */
type Matcher = (sentence: Sentence) => Partial<Record<string, Sentence>> | null;

export const anywhere = (source: string): Matcher => {
  const pattern = new RegExp(source, 'd');
  return (sentence) => {
    const found = pattern.exec(sentence.text);
    if (!found) return null;
    const spans = Object.entries(found.indices?.groups ?? {});
    return Object.fromEntries(spans.map(([name, span]) => [name, span && slice(sentence, ...span)]));
  };
};
export const atStart = (source: string): Matcher => anywhere(`^${source}`);
export const whole = (...forms: string[]): Matcher => anywhere(`^${any(...forms)}$`);
