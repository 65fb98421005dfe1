import { expect, test } from 'vitest';
import { emptyHistogram, withScores } from '../figures.ts';
import { evaluateG1, summarise } from './gates.ts';

const none = {
  source: 'briefing',
  corpusBucket: 'warm',
  total: 200,
  empty: 0,
  underfilled: 0,
  staleDropped: 0,
  scoreHistogram: emptyHistogram(),
  updatedAt: 0,
} as const;

test.each([
  [{ total: 199, empty: 199 }, [], 'shut', 'absence of evidence: 199 warm calls'],
  [{ corpusBucket: 'cold' as const, underfilled: 40 }, [0.9], 'shut', 'absence of evidence: 0 warm calls'],
  [{ empty: 20, underfilled: 10 }, [], 'shut', 'missRate 0.15 over 20 missions / 200 warm calls — under threshold'],
  [{ empty: 30, underfilled: 10, staleDropped: 30 }, [0.9], 'shut', 'staleness, not recall'],
  [{ empty: 10, underfilled: 30 }, [0.3], 'open', 'scoreP50 0.35'],
  [{ empty: 10, underfilled: 30 }, [], 'shut', 'scoreP50 n/a'],
])('G1 with %j and the scores %j is %s', (calls, scores, state, reading) => {
  const row = { ...none, ...calls, scoreHistogram: withScores(emptyHistogram(), scores) };
  expect(evaluateG1([row], 20)).toMatchObject({ state, reading: expect.stringContaining(reading) });
});

test('a search that finds less than it may give is no miss, but one that finds nothing is', () => {
  const search = { ...none, source: 'search', empty: 10, underfilled: 190 } as const;
  expect(summarise([search])).toMatchObject({ underfilled: 0, missRate: 0.05 });
});
