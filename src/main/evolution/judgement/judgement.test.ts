import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { AgentLineage, AgentVersion } from '@halvek/shared/domain/evolution/genome';
import { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import { expect, test } from 'vitest';
import { genomeChanges } from '../genome/identity.ts';
import { figureOf } from '../store/figures.ts';
import { aGenome, anExecution } from '../testing.ts';
import { assess, type Measured, requiredApprovalsFor } from './assess.ts';
import { squadBottlenecks } from './bottlenecks.ts';
import { aggregateExecutions, fitnessOf, metricDeltas, type VersionStats } from './fitness.ts';
import { generateInsights } from './insights.ts';
import { median } from './numbers.ts';
import { detectPatterns } from './patterns.ts';

type Row = Partial<AgentExecution>;
const settings = EvolutionSettings.parse({});
const figures = (...rows: Row[]) => rows.map((row) => figureOf(anExecution(row)));
const times = (count: number, row: Row = {}) => Array.from({ length: count }, () => row);
const failure = (failureCategory: AgentExecution['failureCategory']): Row => ({ outcome: 'failure', failureCategory });

test.each<[string, Row[], string[], string | null]>([
  ['one security failure', [{ securityFailed: 1 }], ['security!'], null],
  ['too small a sample', [...times(3, failure('pane_error')), {}], ['failure:pane_error'], 'insufficient_evidence'],
  ['aborted missions', times(5, failure('mission_aborted')), [], 'no_recurring_pattern'],
  ['three costs', [{ usd: 1 }, { usd: 1 }, { usd: 9 }, {}, {}], [], 'no_recurring_pattern'],
  ['four costs', [...times(3, { usd: 1 }), { usd: 5 }, {}], ['cost_outlier'], 'no_recurring_pattern'],
  [
    'rows in several patterns',
    [...times(3, { ...failure('pane_error'), rework: 1 }), { humanCorrections: 1 }, { role: 'gate', qaFailed: 1 }],
    ['failure:pane_error!', 'qa_rework!', 'human_correction'],
    null,
  ],
])('patterns in %s', (_, rows, keys, reason) => {
  const report = detectPatterns(figures(...rows), settings);
  expect([report.patterns.map(({ key, actionable }) => key + (actionable ? '!' : '')), report.reason]).toEqual([
    keys,
    reason,
  ]);
});

test('the median is that of the sorted values, also among many equal ones', () => {
  for (let length = 1; length < 60; length++) {
    const values = Array.from({ length }, (_, at) => ((at + length) * 7919) % (length % 3 ? 101 : 4));
    const sorted = values.toSorted((a, b) => a - b);
    expect(median(values)).toBe((sorted[(length - 1) >> 1]! + sorted[length >> 1]!) / 2);
  }
});

test('two of five deliveries that come back are a bottleneck, one of two is none', () => {
  const delivered = (agentId: string, ...bounces: number[]) =>
    bounces.map((qaFailed) => anExecution({ agentId, deliveries: 1, qaFailed }));
  const rows = [...delivered('pilot', 1, 0, 1, 0, 0), ...delivered('other', 1, 0)];
  expect(squadBottlenecks(rows, { minOccurrences: 2, gateAgentOf: { qa: 'reviewer', security: 's' } })).toMatchObject([
    { key: 'pilot->reviewer', message: expect.stringContaining('2 of 5 deliveries (40%) came back from QA.') },
  ]);
});

const six = aggregateExecutions(
  figures(
    { deliveries: 1, usd: 0.4 },
    { deliveries: 1, usd: 0.4, humanCorrections: 1 },
    { outcome: 'partial', deliveries: 2, qaFailed: 1, usd: 0.8 },
    { outcome: 'failure', deliveries: 1, securityFailed: 1, usd: 0.6 },
    { outcome: 'failure', usd: 0.2 },
    { outcome: 'unknown', usd: 1.2 },
    { outcome: null, usd: 9 },
  ),
);

test('the fitness of a version', () => {
  expect(six.metrics).toMatchObject({ sampleSize: 5, unknownCount: 1, avgUsd: expect.closeTo(0.6) });
  const parts = { reliability: 60, quality: 50, security: 80, autonomy: 80 };
  expect(fitnessOf(six, settings, 0.5)).toEqual({ ...parts, efficiency: 80, total: 66.5 });
  expect(fitnessOf(six, settings, null)).toEqual({ ...parts, efficiency: null, total: 63.1 });
  expect(fitnessOf(six, { ...settings, minExecutions: 6 }, null).reliability).toBeNull();
});

test('a change of a metric is better or worse by what it measures', () => {
  const before = { ...six.metrics, successRate: 0, avgUsd: 1, avgTokens: 1000, qaFailures: 1 };
  const after = { ...before, successRate: 0.2, avgUsd: 1.01, avgTokens: 1005, qaFailures: 0 };
  const directions = Object.fromEntries(metricDeltas(before, after).map((one) => [one.metric, one.direction]));
  expect(directions).toMatchObject({
    successRate: 'gain',
    avgUsd: 'regression',
    avgTokens: 'neutral',
    qaFailures: 'gain',
  });
  expect(metricDeltas(before, aggregateExecutions([]).metrics).at(-1)).toMatchObject({
    after: null,
    direction: 'unknown',
  });
});

test.each<[number, number, string[]]>([
  [64, 0.1099, ['Fitness is unchanged since v1.0 (63.1 → 64.0).']],
  [
    64.1,
    0.11,
    ['Fitness rose 1.0 points since v1.0 (63.1 → 64.1 on v1.1).', 'Cost per run up 10% vs v1.0 ($0.10 → $0.11).'],
  ],
  [
    60,
    0.1,
    [
      'Fitness fell 3.1 points since v1.0 (63.1 → 60.0 on v1.1).',
      'v1.0 scored 63.1 — higher than the active v1.1 (60.0). A rollback may be worth considering.',
    ],
  ],
])('the insights on a fitness of %d at $%d', (total, avgUsd, expected) => {
  const stats = (label: string, parentVersionId: string | null, score: number, usd: number): [string, VersionStats] => [
    label,
    {
      version: { label, parentVersionId } as AgentVersion,
      rows: figures({}),
      metrics: { ...six.metrics, avgUsd: usd },
      fitness: { ...fitnessOf(six, settings, null), total: score },
    },
  ];
  const insights = generateInsights({
    lineage: { agentId: 'pilot', baselineVersionId: 'v1.0', activeVersionId: 'v1.1' } as AgentLineage,
    versions: new Map([stats('v1.0', null, 63.1, 0.1), stats('v1.1', 'v1.0', total, avgUsd)]),
    blocked: [],
    activePatterns: detectPatterns([], settings),
    minExecutions: 5,
  });
  expect(insights.map(({ message }) => message)).toEqual(expected);
});

type Metric = Partial<Measured['baseline']>;
test.each<[Metric, Metric, string, string[]]>([
  [{ qualityScore: 1 }, { qualityScore: 0.95 }, 'reject', ['No statistically meaningful improvement detected.']],
  [
    { qualityScore: 0.8, avgUsd: 1 },
    { qualityScore: 0.75, avgUsd: 0.8, successRate: 1 },
    'reject',
    ["The candidate's quality dropped 6% even though it is cheaper (limit 5%)."],
  ],
  [{ avgUsd: 0.1 }, { avgUsd: 0.11, successRate: 1 }, 'promote', []],
  [
    { avgUsd: 0.1, qualityScore: 0 },
    { avgUsd: 0.2, qualityScore: 1 },
    'needs_approval',
    ['The candidate costs 2.0× the current version per run.', 'Measured cost rises 100% (approval above 10%).'],
  ],
  [{}, { successRate: 1, qaFailures: 2 }, 'needs_approval', [expect.stringMatching(/^Success went up while/)]],
])('from %j to %j: %s', (from, to, verdict, reasons) => {
  const { assessment } = assess(
    {
      baseline: { ...six.metrics, ...from },
      candidate: { ...six.metrics, ...to },
      complete: true,
      securityCaseRegressed: false,
      coverage: { cases: 5, compared: 5, baselineErrored: 0, candidateErrored: 0 },
    },
    [],
    settings,
  );
  expect(assessment).toMatchObject({ verdict, reasons });
});

test('permissions and secrets need a person whatever the settings say', () => {
  const sensitive = { permissions: ['a'], secrets: ['b'], production: true };
  const changes = genomeChanges(aGenome(), aGenome({ tools: [{ name: 'bash' }], sensitive }));
  const requireApprovalFor = {
    security: false,
    production: false,
    permissions: false,
    tools: false,
    costIncreasePct: null,
  };
  expect(requiredApprovalsFor(changes, settings)).toEqual(['permissions', 'production', 'security', 'tools']);
  expect(requiredApprovalsFor(changes, { ...settings, requireApprovalFor }, 500)).toEqual(['permissions', 'security']);
});
