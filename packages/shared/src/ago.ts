const MINUTE = 60;
const HOUR = 3600;
const DAY = 86_400;

/** "5 minutes ago", "tomorrow", "now". */
export const ago = (at: number, now: number, language: string): string => {
  const seconds = Math.round((at - now) / 1000);
  const words = new Intl.RelativeTimeFormat(language, { numeric: 'auto' });
  const distance = Math.abs(seconds);
  if (distance < 45) return words.format(0, 'second');
  if (distance < HOUR) return words.format(Math.round(seconds / MINUTE), 'minute');
  if (distance < DAY) return words.format(Math.round(seconds / HOUR), 'hour');
  return words.format(Math.round(seconds / DAY), 'day');
};
