const MINUTE = 60;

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
