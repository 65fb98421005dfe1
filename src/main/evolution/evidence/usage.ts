/** Turns the running totals of a pane into what each of its executions has used. */
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { PaneMetrics } from '@halvek/shared/domain/pane';

const USAGE_KEYS = ['input', 'output', 'cacheRead', 'cacheWrite', 'usd', 'credits', 'turns', 'requests'] as const;
export type Usage = Record<(typeof USAGE_KEYS)[number], number>;

export const usageOf = (metrics: PaneMetrics): Usage => ({
  ...metrics,
  input: metrics.inputTokens,
  output: metrics.outputTokens,
  credits: metrics.credits ?? 0,
});

/** Raises the mark, and tells by how much; null: not at all. A total that falls adds nothing until it is above it again. */
export const raiseMark = (mark: Usage, totals: Usage): Usage | null => {
  const more = {} as Usage;
  for (const key of USAGE_KEYS) {
    more[key] = Math.max(0, totals[key] - mark[key]);
    mark[key] = Math.max(mark[key], totals[key]);
  }
  return USAGE_KEYS.some((key) => more[key] > 0) ? more : null;
};

export const addUsage = (row: AgentExecution, more: Usage): void => {
  for (const key of ['input', 'output', 'cacheRead', 'cacheWrite'] as const) row.tokens[key] += more[key];
  for (const key of ['usd', 'turns', 'requests'] as const) row[key] += more[key];
  if (more.credits > 0) row.credits = (row.credits ?? 0) + more.credits;
};
