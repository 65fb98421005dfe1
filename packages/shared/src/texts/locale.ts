/** The languages that the UI speaks. */
export type Locale = 'en' | 'pt-BR';

/** The language behind the user's choice; `system` is the language of the computer, such as "pt-PT". */
export const resolveLocale = (choice: Locale | 'system', system: string): Locale => {
  if (choice !== 'system') return choice;
  return system.toLowerCase().startsWith('pt') ? 'pt-BR' : 'en';
};
