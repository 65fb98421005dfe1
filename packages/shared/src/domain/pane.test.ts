import { expect, test } from 'vitest';
import { emptyMetrics, isExecutorOf, isPersonsOwn, Pane, PaneMetrics } from './pane.ts';

test('a pane of an earlier version loads', () => {
  const { contextTokens: _, contextPeak: __, requests: ___, ...metrics } = emptyMetrics();
  const stored = {
    id: 'p1',
    workspaceId: 'w1',
    missionId: null,
    label: 'pane-811',
    index: 1,
    adapter: 'claude',
    engine: 'real',
    agentId: null,
    agentLabel: null,
    model: 'sonnet',
    effort: 'high',
    cwd: '/project',
    worktree: null,
    status: 'idle',
    metrics,
    bypassPermissions: false,
    createdAt: 1,
    closedAt: null,
  };
  expect(Pane.parse(stored)).toStrictEqual({
    ...stored,
    byPerson: false,
    metrics: emptyMetrics(),
    sessionId: null,
    webAccountId: null,
  });
});

test.each([{ inputTokens: 1.5 }, { inputTokens: -1 }, { usd: -0.01 }])('metrics refuse %o', (wrong) => {
  expect(PaneMetrics.safeParse({ ...emptyMetrics(), ...wrong }).success).toBe(false);
});

test.each([
  ['opened by the mission', {}, { own: false, executor: true }],
  ['opened by the person beside the mission', { byPerson: true }, { own: true, executor: false }],
  ['of no mission', { missionId: null }, { own: true, executor: false }],
  ['of another mission', { missionId: 'other' }, { own: false, executor: false }],
  ["the maestro's own", { engine: 'maestro' }, { own: false, executor: false }],
  ['closed', { closedAt: 1 }, { own: false, executor: false }],
] as const)('whose a pane is: %s', (_which, fields, { own, executor }) => {
  const pane = { missionId: 'm1', byPerson: false, engine: 'real', closedAt: null, ...fields } as const;
  expect([isPersonsOwn(pane), isExecutorOf(pane, 'm1')]).toEqual([own, executor]);
});
