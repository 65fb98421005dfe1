/** Small helpers for plain values. */

/** The entry that a table itself holds; inherited names such as "constructor" find nothing. */
export const own = <T>(table: Readonly<Record<string, T>>, key: string): T | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;

/** Adds the element at the end, or takes it out. */
export const toggled = <T>(list: readonly T[], element: T): T[] =>
  list.includes(element) ? list.filter((other) => other !== element) : [...list, element];

/** A copy without the entries that are undefined, so that spreading it over a record wipes nothing. */
export const definedOnly = <T extends object>(fields: T): { [K in keyof T]?: Exclude<T[K], undefined> } =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as never;

/** Rounds to `digits` decimals, halves upward, undisturbed by the last binary digits. */
export const roundHalfUp = (value: number, digits: number): number =>
  Math.round(Number((value * 10 ** digits).toFixed(6))) / 10 ** digits;

/** The first `max` UTF-16 units of a text, never half a surrogate pair. */
export const cutText = (text: string, max: number): string => {
  const cut = text.slice(0, max);
  return text.length > max && /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut;
};

/**
 * The text as it can be pasted into a terminal. Control characters in it could end the paste and go on as keys, and what
 * follows them would run at once. Each line ends with a line feed.
 */
export const pasteableText = (text: string): string =>
  // oxlint-disable-next-line no-control-regex -- these are the ones to remove
  text.replace(/\r\n?/g, '\n').replace(/[\x00-\x08\x0b-\x1f\x7f-\x9f]/g, '');

const INVISIBLE = /[\p{Cc}\p{Cf}\p{Default_Ignorable_Code_Point}\p{Variation_Selector}]/gu;

/** One line without invisible characters, for a text that is kept and quoted later. */
export const sanitizeOneLine = (text: string, max: number): string =>
  cutText(text.replace(/\s+/g, ' ').replace(INVISIBLE, '').replace(/ +/g, ' ').trim(), max).trim();

const plain = (text: string): string => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();

/** For a list that is searched while the person types: "joao" finds João. */
export const isFoundBy = (typed: string, text: string): boolean => plain(text).includes(plain(typed.trim()));

/** An address as people type it: without a scheme, it gets this one. null for what is no address. */
export const parseTypedUrl = (typed: string, scheme: 'http' | 'https'): URL | null => {
  const text = typed.trim();
  return URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `${scheme}://${text}`);
};
