/** Spans of time, written alike in every language, and times of day in the user's. */
const MINUTE = 60_000;

export interface Duration {
  days: number;
  hours: number;
  minutes: number;
}

export const toDuration = (totalMinutes: number): Duration => ({
  days: Math.floor(totalMinutes / 1440),
  hours: Math.floor((totalMinutes % 1440) / 60),
  minutes: totalMinutes % 60,
});

export const formatDuration = ({ days, hours, minutes }: Duration): string => {
  if (days > 0) return `${days}d ${hours}h`;
  return hours > 0 ? `${hours}h ${minutes}min` : `${minutes}min`;
};

export type Countdown = { kind: 'unknown' } | { kind: 'now' } | { kind: 'in'; duration: Duration };

export const countdown = (resetsAt: number | null, now: number): Countdown => {
  if (resetsAt === null) return { kind: 'unknown' };
  if (resetsAt <= now) return { kind: 'now' };
  return { kind: 'in', duration: toDuration(Math.round((resetsAt - now) / MINUTE)) };
};

export const elapsedSince = (past: number, now: number): Duration =>
  toDuration(Math.max(0, Math.round((now - past) / MINUTE)));
export const secondsSince = (past: number, now: number): number => Math.max(0, Math.round((now - past) / 1000));

export const formatClockTime = (at: number, language: string): string =>
  new Date(at).toLocaleTimeString(language, { hour: '2-digit', minute: '2-digit' });
export const formatWeekday = (at: number, language: string): string =>
  new Date(at).toLocaleDateString(language, { weekday: 'short' });
