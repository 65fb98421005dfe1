import type { EvolutionMetricKey, MetricDelta } from '@halvek/shared/domain/evolution/execution';
import { expect, test } from 'vitest';
import { formatDelta, formatMetric, scoreDelta } from './format.ts';

test.each<[EvolutionMetricKey, number | null, string]>([
  ['successRate', 0.876, '88%'],
  ['avgUsd', 0.1234, '$0.12'],
  ['avgUsd', null, '—'],
  ['avgDurationMs', 59_499, '59s'],
  ['avgDurationMs', 59_500, '1m00s'],
  ['avgDurationMs', 3_599_500, '1h00m'],
  ['avgTokens', 999_499, '999k'],
  ['avgTokens', 1_250_000, '1.3M'],
])('%s of %d reads %s', (key, value, text) => expect(formatMetric(key, value)).toBe(text));

test.each<[EvolutionMetricKey, number, number | null, string]>([
  ['successRate', 0.05, 10, '+5 pts'],
  ['successRate', -0.004, -1, '0 pts'],
  ['avgUsd', -0.02, -10, '−10%'],
  ['avgUsd', 0.5, null, '+$0.50'],
  ['qaFailures', 2, null, '+2'],
])('a change of %s by %d (%d percent) reads %s', (metric, delta, deltaPct, text) => {
  expect(formatDelta({ metric, delta, deltaPct, direction: 'gain' } as MetricDelta)).toBe(text);
});

test('a score has changed from one whole point on', () => {
  expect([scoreDelta(63.1, 64).direction, scoreDelta(63.1, 64.1).direction]).toEqual(['neutral', 'gain']);
});
