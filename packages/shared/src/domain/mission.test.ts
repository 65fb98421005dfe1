import { expect, test } from 'vitest';
import { BoardCard } from './board.ts';
import { Mission, missionResumable, missionStoppedByBudget, raiseMissionBudget } from './mission.ts';

const stored = {
  id: 'm',
  workspaceId: 'w',
  name: 'Shop',
  mode: 'squad',
  squadId: null,
  maestro: 'claude-code',
  brief: 'Build a shop',
  worktree: null,
  status: 'running',
  archived: false,
  usd: 0,
  inputTokens: 0,
  outputTokens: 0,
  maxUsd: null,
  startedAt: 1,
  finishedAt: null,
  summary: null,
};
const emptyStack = { backend: [], frontend: [], mobile: [], infra: [], other: [] };

test('a mission of an earlier version still loads', () => {
  expect(Mission.parse(stored)).toEqual({
    ...stored,
    attachments: [],
    retiredUsd: 0,
    retiredInputTokens: 0,
    retiredOutputTokens: 0,
    abortedByBudget: false,
    closeAskedAt: null,
    closeConfirmedAt: null,
    unheard: [],
    skillReview: null,
    e2e: false,
    scheduled: false,
    figmaSourceIds: [],
    modelPool: [],
    agentModels: {},
    stack: emptyStack,
    missionUsage: [],
    evidence: [],
    effort: null,
  });
});

test('missions never share a default', () => {
  const first = Mission.parse(stored);
  first.stack.backend.push('Go');
  first.modelPool.push('opus');
  first.agentModels.dev = 'opus';
  expect(Mission.parse(stored)).toMatchObject({ stack: emptyStack, modelPool: [], agentModels: {} });
});

test.each([{ maxUsd: undefined }, { maxUsd: 0 }, { inputTokens: 1.5 }, { usd: -0.01 }])('%j is refused', (fields) => {
  expect(Mission.safeParse({ ...stored, ...fields }).success).toBe(false);
});

test.each([
  ['aborted', true, null, true],
  ['aborted', false, ' Orçamento Excedido ', true],
  ['aborted', false, 'abortada', false],
  ['aborted', false, null, false],
  ['paused', true, null, false],
] as const)('%s, by budget: %s, summary "%s" was stopped by the budget: %s', (status, byBudget, summary, stopped) => {
  expect(missionStoppedByBudget({ status, abortedByBudget: byBudget, summary })).toBe(stopped);
});

test('a finished mission can go on only while its board has open cards', () => {
  const columns = [{ id: 'end', missionId: 'm', title: 'Done', order: 0 }];
  const card = BoardCard.parse({
    id: 'c',
    missionId: 'm',
    columnId: 'end',
    parentId: null,
    type: 'task',
    title: '',
    assigneePaneId: null,
    order: 0,
    createdAt: 1,
    updatedAt: 1,
  });
  const open = [{ ...card, columnId: 'elsewhere' }];
  expect(missionResumable({ id: 'm', status: 'done' }, columns, [card])).toBe(false);
  expect(missionResumable({ id: 'm', status: 'done' }, columns, open)).toBe(true);
  expect(missionResumable({ id: 'm', status: 'running' }, columns, open)).toBe(false);
  expect(missionResumable({ id: 'm', status: 'aborted' }, columns, [card])).toBe(true);
});

test.each([
  [null, 2.1, 5, 8],
  [20, 3, 10, 30],
  [5, 5.3, 5, 11],
])('a ceiling of %s with %d spent, raised by %d, becomes %d', (maxUsd, usd, increment, ceiling) => {
  expect(raiseMissionBudget({ maxUsd, usd }, increment)).toBe(ceiling);
});
