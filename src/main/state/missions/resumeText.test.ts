import type { Pane } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { aCard, aColumn, aPane, aTask } from '../testing.ts';
import { externalKillText, openCardsText, resumeText } from './resumeText.ts';

const mission = { id: 'm1', worktree: 'mission/shop' };
const tasks = [
  aTask({ id: 't3', title: 'Third', order: 2, status: 'blocked' }),
  aTask({ id: 't1', title: 'First', order: 0 }),
  aTask({ id: 't2', title: 'Second', order: 1, status: 'done' }),
];

test('a resumed maestro gets the plan, done tasks first', () => {
  expect(resumeText(mission, tasks).split('\n')).toEqual([
    'MISSION RESUME — the previous process was interrupted.',
    'Existing plan (do NOT call mission_plan_set again; use mission_task_update on the ids below):',
    '  ✓ done: t2 — Second',
    '  ○ pending: t1 — First',
    '  ○ blocked: t3 — Third',
    'Mission worktree: mission/shop (already exists; do not recreate it).',
    'The old panes died with the process — create new executors for the pending tasks.',
    'Do not redo done tasks: check the real state with git_status/git_diff and continue.',
  ]);
});

test('the reason of the stop changes the text', () => {
  expect(resumeText(mission, tasks, { budget: true })).toContain('were only interrupted (not closed)');
  const executors = [aPane({ id: 'p1', agentId: 'pilot' }), { ...aPane({ id: 'p2' }), promptsInLine: 1 }];
  const resumed = resumeText(mission, tasks, { executors });
  expect(resumed).toContain('An idle one has ended its turn, or was interrupted');
  expect(resumed).toContain('  ● pane p1 — pane-811 (pilot, idle)\n');
  expect(resumed).toContain('(claude, idle) — 1 prompt(s) of yours wait in its line');
  expect(resumeText(mission, tasks, { executors, isNextTurn: true })).not.toContain('interrupted');
  const reopened = resumeText(mission, tasks, { budget: true, userMessage: 'Add a footer', isReopened: true });
  expect(reopened).toMatch(/^MISSION REOPENED — .*\nUser message: Add a footer\nExisting plan/);
});

test('an executor whose CLI began anew is named as one that remembers nothing, until it has new work', () => {
  const spent = (requests: number) => ({ ...aPane().metrics, requests });
  const text = (requests: number, pane: Partial<Pane> = {}) =>
    resumeText(mission, tasks, { executors: [aPane({ usageBase: spent(3), metrics: spent(requests), ...pane })] });
  expect(text(3)).toContain('(claude, idle) — its program began anew');
  const others = [text(4), text(3, { status: 'thinking' }), text(3, { resumedUsage: spent(2) })];
  for (const other of others) expect(other).not.toContain('began anew');
});

test('a mission that only lacks its merge is told so, and of no new executors', () => {
  const text = resumeText(mission, [aTask({ status: 'done' })], { unmerged: 'mission/shop' });
  expect(text).toContain('the branch "mission/shop" is NOT merged yet');
  expect(text).not.toContain('create new executors');
});

test('a message that the last maestro has not heard reopens nothing', () => {
  const text = resumeText(mission, tasks, { userMessage: 'Stop' });
  expect(text).toMatch(/^MISSION RESUME — .*\nUser message: Stop\n/);
});

test('without a plan only a branch, a raised budget, a message or an open pane is worth a word', () => {
  expect(resumeText(mission, [], { isNextTurn: true, executors: [aPane()] })).toMatch(
    /Open executor panes:\n  ● pane p1/,
  );
  expect(resumeText(mission, [])).toContain('Mission worktree: mission/shop (already exists');
  const bare = { worktree: null };
  expect(resumeText(bare, [])).toBe('');
  expect(resumeText(bare, [], { budget: true })).toMatch(/^MISSION RESUME — .*raised the cap.*scratch\.$/);
  expect(resumeText(bare, [], { userMessage: 'Hi' })).toMatch(/\nUser message: Hi$/);
});

test('open cards and the columns come with their ids', () => {
  const boardColumns = [aColumn({ id: 'd', title: 'Done', order: 1 }), aColumn({ id: 'q', title: 'QA' })];
  const card = aCard({ id: 'c1', title: 'Page', columnId: 'q', assigneePaneId: 'p1' });
  const text = (...boardCards: (typeof card)[]) => openCardsText('m1', { boardColumns, boardCards }, [aPane()]);
  expect(text(card, aCard({ columnId: 'd' }))).toBe(
    'Open cards:\n  ▪ card c1 — Page (QA, pane-811)\nColumn ids: "QA" q, "Done" d.',
  );
  expect(text(aCard({ columnId: 'd' }))).toBe('');
  const question = { id: 'q1', text: 'Which colour?', askedBy: 'maestro', status: 'open', createdAt: 0, answer: null };
  const answered = { ...question, text: 'Which font?', status: 'answered' };
  expect(text({ ...card, questions: [question, answered] as typeof card.questions })).toMatch(
    /pane-811\)\n {4}\? asked the user, whose answer may stand among their messages: Which colour\?\nColumn/,
  );
});

test('after a kill from outside the living executors are handed over with their work', () => {
  const text = externalKillText(
    { id: 'm1', worktree: null },
    {
      panes: [aPane({ id: 'p1', missionId: 'm1', status: 'thinking' })],
      tasks: [
        aTask({ id: 't1', title: 'Build', status: 'running', assignedPaneId: 'p1' }),
        aTask({ id: 't2', title: 'Test', order: 1, assignedPaneId: 'p2' }),
      ],
      boardColumns: [aColumn({ id: 'dev', title: 'Dev' }), aColumn({ id: 'done', title: 'Done' })],
      boardCards: [
        aCard({ id: 'c1', title: 'Page', columnId: 'dev', assigneePaneId: 'p1' }),
        aCard({ id: 'c2', title: 'Old', columnId: 'done', assigneePaneId: 'p1' }),
      ],
    },
    137,
  );
  expect(text.split('\n')).toEqual([
    expect.stringContaining('(signal, exit code 137)'),
    expect.stringContaining('These executor panes are ALIVE'),
    '  ● pane p1 — pane-811 (claude, thinking) — task t1 "Build" [running] — card c1 "Page"',
    expect.stringContaining('Existing plan'),
    '  ○ running: t1 — Build',
    '  ○ pending: t2 — Test',
    'Only the pending tasks that have no live pane above need a new executor.',
    expect.stringContaining('Do not redo done tasks'),
  ]);
});
