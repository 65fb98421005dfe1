/**
 * The UI's texts in the user's language: `const t = useText()` in a component, then `t('common.close')`. The component
 * draws again when the language changes. The keys stand in packages/shared/src/texts.
 */
import { en } from '@halvek/shared/texts/en/index';
import { type Locale, resolveLocale } from '@halvek/shared/texts/locale';
import { createLookups, type LookupOf, type Lookups, type TextsOf } from '@halvek/shared/texts/lookup';
import { pt } from '@halvek/shared/texts/pt/index';
import type { Translation } from '@halvek/shared/texts/translation';
import { create } from 'zustand';

export { textOr } from '@halvek/shared/texts/lookup';

type Texts = TextsOf<typeof en>;
export type TextKey = keyof Texts;
export type Lookup = LookupOf<Texts>;
export const lookups: Lookups<Texts> = createLookups(en, pt);

const useLocaleStore = create<{ locale: Locale }>()(() => ({ locale: resolveLocale('system', navigator.language) }));
document.documentElement.lang = useLocaleStore.getState().locale;

export const setLocale = (choice: Locale | 'system'): void => {
  const locale = resolveLocale(choice, navigator.language);
  document.documentElement.lang = locale;
  useLocaleStore.setState({ locale });
};

/** The language of the texts; dates and numbers are written in it too. */
export const useLocale = (): Locale => useLocaleStore((state) => state.locale);
export const currentLocale = (): Locale => useLocaleStore.getState().locale;

const readersOf = <T>(texts: Lookups<T>) => ({
  useText: () => texts[useLocale()],
  /** For code outside of components: the lookup of this moment. */
  currentText: () => texts[useLocaleStore.getState().locale],
});
export const { useText, currentText } = readersOf(lookups);

/** For a screen that brings its own texts, in a `texts.ts` of its folder. Its `t` knows the common ones too. */
export const withTexts = <const Tree extends object>(english: Tree, portuguese: NoInfer<Translation<Tree>>) =>
  readersOf(createLookups(english, portuguese, lookups));
