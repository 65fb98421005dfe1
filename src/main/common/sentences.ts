/**
 * What the main process says to the person, in the UI's language. A folder keeps its catalogue in a `texts.ts`:
 *
 *   export const say = sentences({ gone: { en: '{{name}} is gone.', pt: '{{name}} sumiu.' } });
 *   say('gone', { name })
 *
 * Call `say` when the sentence is needed, never while a module loads: the language can change. What a program or a
 * model reads has one wording, and does not belong here.
 */
import type { Locale } from '@halvek/shared/texts/locale';
import { createLookups, type Names, type Say, type TextsOf } from '@halvek/shared/texts/lookup';

let language = (): Locale => 'en';

/** A process has one person before it, so the language is not handed from service to service. The state sets it. */
export const followLanguage = (current: () => Locale): void => {
  language = current;
};
export const currentLanguage = (): Locale => language();

type Twins = Record<string, { en: string; pt: string }>;
type Unmatched<A, B> = Exclude<Names<A>, Names<B>> | Exclude<Names<B>, Names<A>>;
type SamePlaceholders<T extends Twins> = {
  [K in keyof T]: [Unmatched<T[K]['en'], T[K]['pt']>] extends [never] ? unknown : 'the placeholders differ';
};

/** Keys and placeholders are checked by the compiler. `name_one` and `name_other` are asked for as `name` with a `count`. */
export const sentences = <const T extends Twins>(twins: T & SamePlaceholders<T>) => {
  const side = (name: 'en' | 'pt') =>
    Object.fromEntries(Object.entries<Twins[string]>(twins).map(([key, twin]) => [key, twin[name]]));
  const lookups = createLookups(side('en'), side('pt'));
  const say = (key: string, values?: Record<string, string | number>) => lookups[language()].find(key, values) ?? key;
  return say as Say<TextsOf<{ [K in keyof T]: T[K]['en'] }>>;
};
