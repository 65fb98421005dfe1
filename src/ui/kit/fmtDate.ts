/** A date with its time, in the person's language. What is no time is shown as it came. */
export const fmtDate = (at: string | number, locale: string, dateStyle: 'medium' | 'short' = 'medium'): string => {
  const date = new Date(at);
  return Number.isNaN(date.getTime()) ? String(at) : date.toLocaleString(locale, { dateStyle, timeStyle: 'short' });
};
