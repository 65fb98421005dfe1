/**
 * `t('missions.status.done')`: the UI's texts by their keys. Keys and placeholders are checked by the compiler, also
 * in keys built from a value: t(`missions.status.${status}`) needs a text for every status.
 *
 * Texts with a number come in forms: asked for as `browser.countLabel` with a `count`, they stand as
 * `countLabel_one` and `countLabel_other`.
 */
import { BUNDLES, interpolate } from './bundles.ts';
import type { en } from './en/index.ts';
import type { Locale } from './locale.ts';

type Leaves<T, P extends string = ''> = {
  [K in keyof T & string]: T[K] extends string
    ? K extends `${infer Base}_${'one' | 'other' | 'zero'}`
      ? [`${P}${Base}`, `${T[K]}{{count}}`]
      : [`${P}${K}`, T[K]]
    : Leaves<T[K], `${P}${K}.`>;
}[keyof T & string];
type Names<S> = S extends `${string}{{${infer N}}}${infer Rest}` ? N | Names<Rest> : never;
type TextOf = { [Leaf in Leaves<typeof en> as Leaf[0]]: Leaf[1] };

export type TextKey = keyof TextOf;
export type TextValues<K extends TextKey> = { [N in Names<TextOf[K]>]: string | number };

export interface Lookup {
  <K extends TextKey>(key: K, ...values: {} extends TextValues<K> ? [] : [TextValues<K>]): string;
  readonly locale: Locale;
}

type Texts = ReadonlyMap<string, string>;
type Values = Readonly<Record<string, string | number>>;

/** One step for each text instead of a walk through the tree. */
const flatten = (tree: object, prefix = ''): [string, string][] =>
  Object.entries(tree).flatMap(([name, node]) =>
    typeof node === 'string' ? [[prefix + name, node]] : flatten(node, `${prefix}${name}.`),
  );
const texts: Record<Locale, Texts> = {
  en: new Map(flatten(BUNDLES.en)),
  'pt-BR': new Map(flatten(BUNDLES['pt-BR'])),
};

const find = (locale: Locale, key: string, values: Values = {}): string | undefined => {
  const count = 'count' in values ? Number(values.count) : undefined;
  const one = count === 1 || (count === 0 && locale === 'pt-BR');
  const text =
    (count === 0 ? texts[locale].get(`${key}_zero`) : undefined) ??
    (count === undefined ? undefined : texts[locale].get(`${key}_${one ? 'one' : 'other'}`)) ??
    texts[locale].get(key);
  return text && interpolate(text, values);
};

const lookupIn = (locale: Locale): Lookup =>
  Object.assign((key: string, values?: Values) => find(locale, key, values) ?? key, { locale }) as Lookup;

/** One function for each language, always the same one, so that it can stand among the dependencies of a hook. */
export const lookups: Readonly<Record<Locale, Lookup>> = { en: lookupIn('en'), 'pt-BR': lookupIn('pt-BR') };

/** For keys that end with a name from outside, which may have no text: the fallback is shown then. */
export const textOr = (t: Lookup, key: string, fallback: string, values?: Values): string =>
  find(t.locale, key, values) ?? fallback;
