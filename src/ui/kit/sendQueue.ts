/**
 * What of a field's text is on its way. An agent may take half a minute to accept a message; until then it stands at the
 * beginning of the field, followed by what was typed since.
 */
export const createSendQueue = () => {
  const underway: string[] = [];
  const unsent = (text: string): string => {
    const before = underway.join('');
    return text.startsWith(before) ? text.slice(before.length) : text;
  };
  return {
    /** The part of the text that is still to be sent. */
    unsent,
    /** That part, which from now on is on its way; null when there is none. Some programs also take an empty line. */
    take: (text: string, mayBeBlank = false): string | null => {
      const part = unsent(text);
      if (!part.trim() && !mayBeBlank) return null;
      underway.push(part);
      return part;
    },
    /** Ends the way of a part. Returns what takes it out of the field's text, for when it was accepted. */
    settle: (part: string): ((text: string) => string) => {
      const place = underway.indexOf(part);
      const start = underway.slice(0, place).join('').length;
      const end = start + part.length;
      underway.splice(place, 1);
      return (text) => (text.slice(start, end) === part ? text.slice(0, start) + text.slice(end) : text);
    },
  };
};
