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

/** For texts of our own. The rounding carries: 59.5 minutes are an hour. */
export const relativeParts = (at: number, now: number) => {
  const future = at >= now;
  const seconds = Math.abs(at - now) / 1000;
  if (seconds < 45) return { key: 'now', count: 0, future } as const;
  const minutes = Math.round(seconds / MINUTE);
  if (minutes < 60) return { key: 'minutes', count: minutes, future } as const;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return { key: 'hours', count: hours, future } as const;
  return { key: 'days', count: Math.round(hours / 24), future } as const;
};
