/** How figures and their changes are written and ordered. */
import type { EvolutionMetricKey, MetricDelta } from '@halvek/shared/domain/evolution/execution';
import { roundHalfUp } from '@halvek/shared/values';

export const NONE = '—';
export const MINUS = '−';

export type Direction = MetricDelta['direction'];
export type Score = number | null | undefined;

export const SUB_SCORES = ['reliability', 'quality', 'efficiency', 'security', 'autonomy'] as const;

const fixed = (value: number, digits = 0) => roundHalfUp(value, digits).toFixed(digits);
const twoDigits = (value: number) => String(value).padStart(2, '0');

const formatDuration = (ms: number): string => {
  const seconds = Math.round(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  return minutes < 60
    ? `${minutes}m${twoDigits(seconds % 60)}s`
    : `${Math.floor(minutes / 60)}h${twoDigits(minutes % 60)}m`;
};

const formatTokens = (tokens: number): string =>
  tokens >= 1e6 ? `${fixed(tokens / 1e6, 1)}M` : tokens >= 1000 ? `${fixed(tokens / 1000)}k` : fixed(tokens);

const rate = (value: number) => `${fixed(value * 100)}%`;
const count = (value: number) => fixed(value);

/** In the order in which they are shown. */
const METRICS: Record<EvolutionMetricKey, (value: number) => string> = {
  successRate: rate,
  qualityScore: rate,
  completionRate: rate,
  failureRate: rate,
  regressionRate: rate,
  humanInterventionRate: rate,
  reworkRate: rate,
  avgDurationMs: formatDuration,
  avgTokens: formatTokens,
  avgUsd: (usd) => `$${fixed(usd, 2)}`,
  securityIssues: count,
  qaFailures: count,
  recoveryCount: count,
};

export const formatMetric = (key: EvolutionMetricKey, value: Score): string =>
  Number.isFinite(value) ? METRICS[key](value!) : NONE;

export const formatScore = (value: Score): string => (typeof value === 'number' ? fixed(value) : NONE);

/** A number with its sign, unless it rounds to nothing. */
export const signed = (value: number, digits = 0): string => {
  const size = fixed(Math.abs(value), digits);
  return Number(size) === 0 ? size : (value < 0 ? MINUS : '+') + size;
};

export const formatDelta = ({ metric, delta, deltaPct, direction }: MetricDelta): string => {
  if (direction === 'unknown' || delta === null) return NONE;
  const format = METRICS[metric];
  if (format === rate) return `${signed(delta * 100)} pts`;
  if (deltaPct !== null) return `${signed(deltaPct)}%`;
  return format === count ? signed(delta) : (delta < 0 ? MINUS : '+') + format(Math.abs(delta));
};

const DIRECTIONS: Direction[] = ['regression', 'gain', 'neutral', 'unknown'];

/** The differences that are known, with what got worse first. */
export const orderDeltas = (changes: readonly MetricDelta[]): MetricDelta[] => {
  const order = Object.keys(METRICS);
  return changes
    .filter(({ before, after }) => before !== null || after !== null)
    .sort(
      (a, b) =>
        DIRECTIONS.indexOf(a.direction) - DIRECTIONS.indexOf(b.direction) ||
        order.indexOf(a.metric) - order.indexOf(b.metric),
    );
};

/** Less than one point, or one percent, is no change. */
export const directionOf = (delta: number): Direction =>
  Math.abs(roundHalfUp(delta, 6)) < 1 ? 'neutral' : delta > 0 ? 'gain' : 'regression';

export const scoreDelta = (before: Score, after: Score): { delta: number | null; direction: Direction } =>
  typeof before === 'number' && typeof after === 'number'
    ? { delta: after - before, direction: directionOf(after - before) }
    : { delta: null, direction: 'unknown' };
