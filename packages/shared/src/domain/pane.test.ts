import { expect, test } from 'vitest';
import { emptyMetrics, Pane, PaneMetrics } from './pane.ts';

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
    metrics: emptyMetrics(),
    sessionId: null,
    webAccountId: null,
  });
});

test.each([{ inputTokens: 1.5 }, { inputTokens: -1 }, { usd: -0.01 }])('metrics refuse %o', (wrong) => {
  expect(PaneMetrics.safeParse({ ...emptyMetrics(), ...wrong }).success).toBe(false);
});
