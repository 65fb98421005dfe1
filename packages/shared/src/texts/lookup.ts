/**
 * `t('missions.status.done')`: texts by their keys. Keys and placeholders are checked by the compiler, also
 * in keys built from a value: t(`missions.status.${status}`) needs a text for every status.
 *
 * Texts with a number come in forms: asked for as `browser.countLabel` with a `count`, they stand as
 * `countLabel_one` and `countLabel_other`.
 */
import { interpolate } from './interpolate.ts';
import type { Locale } from './locale.ts';
import type { Translation } from './translation.ts';

type Leaves<T, P extends string = ''> = {
  [K in keyof T & string]: T[K] extends string
    ? K extends `${infer Base}_${'one' | 'other' | 'zero'}`
      ? [`${P}${Base}`, `${T[K]}{{count}}`]
      : [`${P}${K}`, T[K]]
    : Leaves<T[K], `${P}${K}.`>;
}[keyof T & string];
/** The placeholders of a text. */
export type Names<S> = S extends `${string}{{${infer N}}}${infer Rest}` ? N | Names<Rest> : never;
/** The English texts of a tree by their keys. */
export type TextsOf<Tree> = ByKey<Extract<Leaves<Tree>, [string, string]>>;
type ByKey<Pairs extends [string, string]> = { [Pair in Pairs as Pair[0]]: Pair[1] };

type ValuesOf<Text> = { [N in Names<Text>]: string | number };
export type Say<Texts> = <K extends keyof Texts>(
  key: K,
  ...values: {} extends ValuesOf<Texts[K]> ? [] : [ValuesOf<Texts[K]>]
) => string;

export interface LookupOf<Texts> extends Say<Texts> {
  readonly locale: Locale;
  /** For any key; nothing when it has no text. */
  readonly find: (key: string, values?: Values) => string | undefined;
}
/** One function for each language, always the same one, so that it can stand among the dependencies of a hook. */
export type Lookups<Texts> = Readonly<Record<Locale, LookupOf<Texts>>>;

type Values = Readonly<Record<string, string | number>>;

/** One step for each text instead of a walk through the tree. */
const flatten = (tree: object, prefix = ''): [string, string][] =>
  Object.entries(tree).flatMap(([name, node]) =>
    typeof node === 'string' ? [[prefix + name, node]] : flatten(node, `${prefix}${name}.`),
  );

const lookupIn = <Texts>(locale: Locale, tree: object, base?: LookupOf<unknown>['find']): LookupOf<Texts> => {
  let texts: ReadonlyMap<string, string> | undefined; // most people never ask for the other language
  const find = (key: string, values: Values = {}) => {
    texts ??= new Map(flatten(tree));
    const count = 'count' in values ? Number(values.count) : undefined;
    const one = count === 1 || (count === 0 && locale === 'pt-BR');
    const text =
      (count === 0 ? texts.get(`${key}_zero`) : undefined) ??
      (count === undefined ? undefined : texts.get(`${key}_${one ? 'one' : 'other'}`)) ??
      texts.get(key);
    return text === undefined ? base?.(key, values) : interpolate(text, values);
  };
  return Object.assign((key: string, values?: Values) => find(key, values) ?? key, { locale, find }) as LookupOf<Texts>;
};

/** What the two trees lack is looked up in `base`. */
export const createLookups = <Tree extends object, Base = unknown>(
  en: Tree,
  pt: NoInfer<Translation<Tree>>,
  base?: Lookups<Base>,
): Lookups<TextsOf<Tree> & Base> => ({
  en: lookupIn('en', en, base?.en.find),
  'pt-BR': lookupIn('pt-BR', pt, base?.['pt-BR'].find),
});

/** For keys that end with a name from outside, which may have no text: the fallback is shown then. */
export const textOr = (t: Pick<LookupOf<unknown>, 'find'>, key: string, fallback: string, values?: Values): string =>
  t.find(key, values) ?? fallback;
