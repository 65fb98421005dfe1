/**
 * Tells of texts whether what a page has sent holds them. They stand there in a form, in JSON, in markup, or in one within the
 * other: also as they are, as a text can hold "<" itself. Runs in pages, too, so it uses nothing outside of itself.
 */
export const searchIn = (body: string) => {
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const decoded = body
    .replace(/(%[0-9a-f]{2})+/gi, (signs) => {
      try {
        return decodeURIComponent(signs);
      } catch {
        return signs;
      }
    })
    .replace(/\\u([0-9a-f]{4})/gi, (_, code) => String.fromCharCode(parseInt(code, 16)));
  const text = `${decoded} ${decoded.replace(/\\[nrtbf]|<[^<>]*>|&#?\w+;/g, ' ')}`;
  const words = new Set<string>(wordsOf(text));
  return (own: string): boolean => {
    const written = wordsOf(own);
    return written.length > 0 ? written.every((word) => words.has(word)) : text.includes(own.trim());
  };
};
