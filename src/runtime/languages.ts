/**
 * The person's languages, as a switch for the browser. Debian packs it with English texts alone, and it would then tell
 * every page, the UI too, that the person reads English.
 */
export const languageSwitch = ({ LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string[] => {
  const [, language, country] =
    /^([a-z]{2,3})(?:_([A-Z]{2}))?(?![a-z])/.exec(LC_ALL || LC_MESSAGES || LANG || '') ?? [];
  if (!language || language === 'en') return [];
  const own = country ? [`${language}-${country}`, language] : [language];
  return [`--accept-lang=${[...own, 'en-US', 'en'].join()}`];
};
