/**
 * The UI's texts in the user's language: `const t = useText()` in a component, then `t('common.close')`. The component
 * draws again when the language changes. The keys stand in packages/shared/src/texts.
 */
import { type Locale, resolveLocale } from '@halvek/shared/texts/locale';
import { type Lookup, lookups } from '@halvek/shared/texts/lookup';
import { create } from 'zustand';

export { type Lookup, type TextKey, textOr } from '@halvek/shared/texts/lookup';

const useLocaleStore = create<{ locale: Locale }>()(() => ({ locale: resolveLocale('system', navigator.language) }));
document.documentElement.lang = useLocaleStore.getState().locale;

export const setLocale = (choice: Locale | 'system'): void => {
  const locale = resolveLocale(choice, navigator.language);
  document.documentElement.lang = locale;
  useLocaleStore.setState({ locale });
};

/** The language of the texts; dates and numbers are written in it too. */
export const useLocale = (): Locale => useLocaleStore((state) => state.locale);
export const useText = (): Lookup => lookups[useLocale()];
/** For code outside of components: the lookup of this moment. */
export const currentText = (): Lookup => lookups[useLocaleStore.getState().locale];
