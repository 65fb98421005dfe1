/** A field's text with what was said after it. */
export const appendDictation = (existing: string, dictated: string, separator = '\n'): string => {
  const said = dictated.trim();
  if (!said) return existing;
  return existing.trim() ? existing.trimEnd() + separator + said : said;
};
