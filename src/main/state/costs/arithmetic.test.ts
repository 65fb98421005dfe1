import { type ClosedPanes, emptyMetrics, type PaneMetrics } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { aMission, aPane } from '../testing.ts';
import {
  addSessionMetrics,
  backfillVanishedMissionSpend,
  beginSession,
  isOverBudget,
  keepUsage,
  missionTotals,
  paneTotals,
  roundUsd,
} from './arithmetic.ts';

const metrics = (fields: Partial<PaneMetrics>): PaneMetrics => ({ ...emptyMetrics(), ...fields });

test('a new session adds to the earlier ones, but its context is its own', () => {
  const base = metrics({ usd: 0.1, turns: 4, contextTokens: 900, contextPeak: 1000, requests: 9 });
  expect(
    addSessionMetrics(base, metrics({ usd: 0.2, turns: 1, contextTokens: 50, contextPeak: 60, requests: 2 })),
  ).toEqual(metrics({ usd: 0.3, turns: 5, contextTokens: 50, contextPeak: 60, requests: 11 }));
  expect(addSessionMetrics(base, metrics({ credits: 3 })).credits).toBe(3);
  expect(roundUsd(0.12345)).toBe(0.1235);
});

test("what a resumed session had spent before is not the pane's, nor what it had spent itself counted twice", () => {
  const pane = aPane({ metrics: metrics({ usd: 2, turns: 1 }) });
  beginSession(pane, metrics({ usd: 5, turns: 7 }));
  expect(paneTotals(pane, metrics({ usd: 5, turns: 7, contextTokens: 90 }))).toMatchObject({ usd: 2, turns: 1 });
  pane.metrics = paneTotals(pane, metrics({ usd: 5.5, turns: 8, contextTokens: 90 }));
  expect(pane.metrics).toEqual(metrics({ usd: 2.5, turns: 2, contextTokens: 90 }));
  beginSession(pane);
  expect(paneTotals(pane, metrics({ usd: 1 }))).toMatchObject({ usd: 3.5 });
});

test('what closed panes have used is added up for each model, and their context by its requests', () => {
  const closed: ClosedPanes[] = [];
  for (const [usd, contextTokens, requests] of [
    [0.1, 20, 4],
    [0.2, 70, 6],
    [0, 0, 0],
  ] as const)
    keepUsage(closed, aPane({ metrics: metrics({ usd, contextTokens, contextPeak: contextTokens, requests }) }));
  keepUsage(closed, aPane({ engine: 'maestro', metrics: metrics({ usd: 5 }) }));
  expect(closed.map((one) => one.metrics)).toEqual([
    metrics({ usd: 0.3, contextTokens: 50, contextPeak: 70, requests: 10 }),
    metrics({ usd: 5 }),
  ]);
});

test.each([
  [0.9999, 'running', false],
  [1, 'running', true],
  [1, 'paused', true],
  [5, 'draft', false],
  [5, 'aborted', false],
] as const)('with a ceiling of 1, %d spent and "%s": stop is %s', (usd, status, expected) => {
  expect(isOverBudget({ maxUsd: 1, usd, status })).toBe(expected);
  expect(isOverBudget({ maxUsd: null, usd, status })).toBe(false);
});

test('spend of panes that older versions forgot is found once', () => {
  const missions = [aMission({ usd: 5, inputTokens: 100 }), aMission({ id: 'm2', usd: 1 })];
  const panes = [
    aPane({ missionId: 'm1', metrics: metrics({ usd: 3, inputTokens: 120 }) }),
    aPane({ missionId: 'm2', metrics: metrics({ usd: 1.5 }) }),
  ];
  expect([...backfillVanishedMissionSpend(missions, panes)]).toEqual(['m1']);
  expect(missions[0]).toMatchObject({ retiredUsd: 2, retiredInputTokens: 0 });
  expect(missionTotals(missions[0]!, panes).usd).toBe(5);
  expect(backfillVanishedMissionSpend(missions, panes).size).toBe(0);
});
