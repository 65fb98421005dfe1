import { expect, test } from 'vitest';
import { EvolutionBenchmark } from './candidate.ts';

test('a benchmark of an earlier version', () => {
  const stored = {
    id: 'k1',
    candidateId: 'c1',
    baselineVersionId: 'v1',
    candidateVersionId: 'v2',
    status: 'passed',
    cases: [],
    baselineMetrics: null,
    candidateMetrics: null,
    startedAt: 1,
    finishedAt: null,
  };
  expect(EvolutionBenchmark.parse(stored)).toStrictEqual(stored);
});
