/** The percent-decoded text, or the text itself when it does not decode: it may have a "%" of its own. */
export const decodeOrRaw = (text: string): string => {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
};
