import type { BenchmarkCaseResult, BenchmarkCaseSet } from '@halvek/shared/domain/evolution/candidate';
import { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import { expect, test } from 'vitest';
import { assess, describeAssessment } from '../judgement/assess.ts';
import type { CaseRequest } from '../runtime/contract.ts';
import { aGenome, anExecution } from '../testing.ts';
import { buildCases } from './cases.ts';
import { measure } from './metrics.ts';
import { runBenchmark } from './run.ts';

const task = { title: 't', description: 'd', notes: ['QA: no button'] };

test('each card gives one case, in the first set that takes it', () => {
  const rows = [
    anExecution({ id: 'old', cardId: 'a', startedAt: 1, securityFailed: 1 }),
    anExecution({ id: 'unsafe', cardId: 'a', startedAt: 2, securityFailed: 1 }),
    anExecution({ id: 'failed', cardId: 'b', outcome: 'failure', failureCategory: 'abandoned' }),
    anExecution({ id: 'fine', cardId: 'c', startedAt: 5 }),
    anExecution({ id: 'retried', cardId: 'd', retries: 1 }),
    anExecution({ id: 'no task', cardId: 'gone', startedAt: 9 }),
    anExecution({ id: 'no verdict', cardId: 'e', outcome: 'unknown', securityFailed: 1, startedAt: 9 }),
  ];
  const taskOf = (id: string) => (id === 'gone' ? null : task);
  const cases = buildCases({ rows, executionIds: ['too old', 'old', 'failed'], perSet: 1, taskOf });
  expect(cases.map(({ set, source, failureNotes }) => [set, source!.id, failureNotes])).toEqual([
    ['security', 'unsafe', ['The security gate failed it 1 time(s).', 'QA: no button']],
    ['failure', 'failed', ['Outcome: failure (abandoned).', 'QA: no button']],
    ['regression', 'fine', []],
    ['edge', 'retried', ['QA: no button']],
  ]);
});

/** Each line is a case: its set, then the results of the two sides. */
const play = async (lines: string[], usd = { baseline: 0.05, candidate: 0.06 }) => {
  const caps: number[] = [];
  const runCase = async ({ caseId, side, budgetUsd }: CaseRequest) => {
    caps.push(budgetUsd);
    const result = lines[Number(caseId)]!.split(' ')[side === 'baseline' ? 1 : 2] as BenchmarkCaseResult;
    const durationMs = side === 'baseline' ? 1000 : 1100;
    return { result, usd: usd[side], durationMs, tokens: 1, securityIssue: false, note: null };
  };
  const cases = lines.map((line, id) => {
    const set = line.split(' ')[0] as BenchmarkCaseSet;
    return { id: String(id), set, title: '', source: null, baseline: null, candidate: null, task, failureNotes: [] };
  });
  const genomes = { baseline: aGenome(), candidate: aGenome() };
  const run = await runBenchmark({ cases, runtime: { runCase }, genomes, budgetUsd: 2 });
  return { caps, run, ...assess(measure(run), [], EvolutionSettings.parse({})) };
};

const FIVE = [
  'security fail pass',
  'failure fail pass',
  'failure fail fail',
  'regression pass pass',
  'regression pass pass',
];

test.each([
  ['pass', 0.1378, 'score +0.138, verdict needs_approval (cost_increase).'],
  ['fail', 0.0044, 'score +0.004, verdict reject (critical_regression, cost_increase, not_significant).'],
  [
    'error',
    0.0711,
    'score +0.071, verdict reject (critical_regression, cost_increase); 5/6 cases compared, errored: candidate 1, current 0.',
  ],
])('a dearer candidate that mends two cases, and gives %s on one that passed', async (result, score, summary) => {
  const { assessment, requiredApprovals } = await play([...FIVE, `edge pass ${result}`]);
  expect([assessment.score, describeAssessment(assessment), requiredApprovals]).toEqual([score, summary, ['cost']]);
});

test('the money that is left is spread over the runs that are left, and none starts without', async () => {
  const { caps, run, assessment } = await play(FIVE.slice(0, 3), { baseline: 0.5, candidate: 1 });
  expect(caps).toEqual([2 / 6, 1.5 / 5, 0.5 / 4]);
  expect(run).toMatchObject({ spentUsd: 2, cases: [{ candidate: 'pass' }, { candidate: null }, { baseline: null }] });
  expect(assessment.reasons[0]).toMatch(/^Only 1 of 3 case\(s\) were judged on both sides \(3 needed\)/);
});
