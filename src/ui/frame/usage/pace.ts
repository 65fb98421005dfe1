/** Whether a quota lasts until it resets, when it is used on as before. */
import type { SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';

export interface PaceResult {
  status: 'on-pace' | 'above-pace' | 'exhausted';
  /** The share of the window's time that is gone. */
  expectedPct: number;
  projectedExhaustionAt: number | null;
}

const TOLERANCE = 5; // percentage points

export const pace = (window: SubscriptionWindow, now: number): PaceResult | null => {
  const { resetsAt, windowMinutes, utilization } = window;
  if (resetsAt === null || windowMinutes === null || windowMinutes <= 0) return null;
  const total = windowMinutes * 60_000;
  const elapsed = Math.min(total, Math.max(0, total - (resetsAt - now)));
  const expectedPct = (elapsed / total) * 100;
  if (utilization >= 100) return { status: 'exhausted', expectedPct, projectedExhaustionAt: null };
  if (utilization - expectedPct <= TOLERANCE) return { status: 'on-pace', expectedPct, projectedExhaustionAt: null };
  const left = (100 - utilization) * (elapsed / utilization);
  return { status: 'above-pace', expectedPct, projectedExhaustionAt: elapsed > 0 ? now + left : null };
};

type ExhaustionEta = { kind: 'today' | 'tomorrow' | 'weekday' } | { kind: 'relative'; days: number; hours: number };

const HOUR = 3_600_000;
const DAY = 24 * HOUR;

/** How a time to come is best told, by the local calendar. */
export const describeExhaustionEta = (at: number, now: number): ExhaustionEta => {
  const date = new Date(at).toDateString();
  if (date === new Date(now).toDateString()) return { kind: 'today' };
  if (date === new Date(now + DAY).toDateString()) return { kind: 'tomorrow' };
  const left = Math.max(0, at - now);
  const days = Math.floor(left / DAY);
  return days < 7 ? { kind: 'weekday' } : { kind: 'relative', days, hours: Math.floor((left % DAY) / HOUR) };
};
