const UNITS = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;

/** "2 minutes ago", "yesterday"; empty for what is no time. */
export const relativeTime = (iso: string, locale: string, justNow: string, now: number): string => {
  const seconds = (now - Date.parse(iso)) / 1000;
  if (!Number.isFinite(seconds)) return '';
  const [unit, length] = UNITS.find(([, one]) => Math.abs(seconds) >= one) ?? [];
  return unit
    ? new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(-Math.round(seconds / length), unit)
    : justNow;
};
