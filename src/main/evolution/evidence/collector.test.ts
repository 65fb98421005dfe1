import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import { emptyMetrics, type Pane, type PaneStatus } from '@halvek/shared/domain/pane';
import { afterEach, expect, test, vi } from 'vitest';
import { testEvolution, testWorld } from '../testing.ts';

afterEach(() => vi.useRealTimers());

const observed = (world = testWorld()) => testEvolution(world, null);
const spent = (usd: number, inputTokens = 0) => ({ ...emptyMetrics(), usd, inputTokens });

test('a card that comes back from QA once is a partial result of its developer, and two of its reviewer', () => {
  const { collector, openPane, move, rows } = observed();
  const [pilot, reviewer] = [openPane(), openPane({ agentId: 'reviewer' })];
  collector.onCardAssigned('c', pilot.id);
  for (const source of ['maestro', 'maestro', 'user'] as const) collector.onPaneMessage(pilot.id, source);
  collector.onPaneStatus(pilot, 'error', 'thinking');
  for (const verdict of ['bug', 'done'] as const) {
    move('c', 'qa_wait', pilot.id);
    collector.onCardAssigned('c', reviewer.id);
    move('c', 'qa_test', reviewer.id);
    move('c', verdict, reviewer.id);
  }
  collector.onReport({ paneId: pilot.id, cardId: 'c', status: 'failed' }); // too late to change anything
  expect(rows()).toMatchObject([
    {
      outcome: 'partial',
      deliveries: 2,
      retries: 1,
      rework: 1,
      qaFailed: 1,
      qaPassed: 1,
      recoveries: 1,
      agentCorrections: 1,
      humanCorrections: 1,
      reports: { failed: 1 },
    },
    { role: 'gate', outcome: 'success', qaFailed: 1 },
    { role: 'gate', outcome: 'success', qaPassed: 1 },
  ]);
});

test.each<[string, BoardColumnRole | null, PaneStatus, 'done' | 'blocked' | null, string | null]>([
  ['pilot', null, 'idle', null, 'unknown'],
  ['pilot', null, 'error', null, 'pane_error'],
  ['pilot', null, 'idle', 'done', 'success'],
  ['pilot', 'dev', 'idle', null, 'abandoned'],
  ['pilot', 'dev', 'idle', 'done', null],
  ['pilot', 'dev', 'idle', 'blocked', 'reported_blocked'],
  ['pilot', 'bug', 'error', null, 'qa_rejected'],
  ['pilot', 'qa_test', 'error', null, null],
  ['reviewer', 'qa_test', 'idle', 'done', 'abandoned'],
])('a %s closes with its card in %s, %s, having reported %s: %s', (agentId, column, status, report, expected) => {
  const { collector, openPane, move, rows } = observed();
  const pane = openPane({ agentId, status });
  if (column) collector.onCardAssigned('c', pane.id);
  if (column) move('c', column);
  if (report) collector.onReport({ paneId: pane.id, cardId: null, status: report });
  collector.onPaneClosed(pane);
  expect(rows().map((row) => [row.failureCategory ?? row.outcome, row.endedAt !== null])).toEqual([[expected, true]]);
});

type Test = ReturnType<typeof observed>;
test.each<[string, (test: Test) => void]>([
  ['success', ({ move }) => move('c', 'done')],
  ['security_rejected', ({ move }) => move('c', 'bug')],
  ['partial', ({ collector }) => collector.onMissionFinished('m1', 'done', false)],
  ['mission_aborted', ({ collector }) => collector.onMissionFinished('m1', 'aborted', false)],
  ['budget_exceeded', ({ collector }) => collector.onMissionFinished('m1', 'aborted', true)],
])('work that waits at a gate after its pane has gone ends as %s, also after a restart', (expected, happen) => {
  const { collector, openPane, move, rows, world } = observed();
  const pane = openPane();
  collector.onCardAssigned('c', pane.id);
  move('c', 'sec_test');
  collector.onPaneClosed(pane);
  world.panes.clear();
  const { endedAt } = rows()[0]!;

  const again = observed(world);
  again.collector.settleOrphans();
  happen(again);
  expect(rows().map((row) => [row.failureCategory ?? row.outcome, row.endedAt])).toEqual([[expected, endedAt]]);
});

test.each<[string, (test: Test, next: () => Pane) => void]>([
  ['success', ({ move }) => move('c', 'done')],
  ['abandoned', ({ collector }, next) => collector.onCardAssigned('c', next().id)],
  ['abandoned', ({ collector }) => collector.onMissionFinished('m1', 'done', false)],
])('work that was reported done before its pane closed ends as %s by what becomes of its card', (expected, happen) => {
  const { collector, openPane, move, rows, world } = observed();
  const pane = openPane();
  collector.onCardAssigned('c', pane.id);
  move('c', 'dev');
  collector.onReport({ paneId: pane.id, cardId: 'c', status: 'done' });
  collector.onPaneClosed(pane);
  world.panes.clear();

  const again = observed(world);
  again.collector.settleOrphans();
  happen(again, again.openPane);
  expect(rows()[0]).toMatchObject(expected === 'success' ? { outcome: expected } : { failureCategory: expected });
});

test('usage is written a second later, counts once, and goes on after a restart', () => {
  vi.useFakeTimers();
  const { collector, openPane, rows, world } = observed();
  const pane = openPane();
  world.notices.length = 0;
  collector.onPaneMetrics(pane, spent(1), spent(3, 100));
  collector.onPaneMetrics(pane, spent(3, 100), spent(0)); // its counters begin anew
  collector.onPaneMetrics(pane, spent(0), spent(4, 50));
  expect(rows()).toMatchObject([{ usd: 0 }]);
  vi.advanceTimersByTime(1000);
  expect(rows()).toMatchObject([{ usd: 3, tokens: { input: 100 }, credits: null }]);
  expect([world.notices, vi.getTimerCount()]).toEqual([[], 0]);

  const again = observed(world).collector;
  again.onPaneMessage(pane.id, 'maestro');
  again.onPaneMetrics(pane, spent(4), spent(5));
  again.setFeedback(rows()[0]!.id, { rating: 'up', comment: null, at: 1 });
  again.onPaneMetrics(pane, spent(5), spent(6));
  again.flush();
  expect(rows()).toMatchObject([{ usd: 5, agentCorrections: 1, feedback: { rating: 'up' } }]);
});

test('what a pane uses after its row has settled counts on that row', () => {
  const { collector, openPane, rows } = observed();
  const pane = openPane();
  collector.onReport({ paneId: pane.id, cardId: null, status: 'done' });
  collector.onPaneMetrics(pane, spent(0), spent(1));
  collector.onPaneMetrics(pane, spent(1), spent(2));
  collector.flush();
  expect(rows()).toMatchObject([{ outcome: 'success', usd: 2 }]);
});

test('a settlement that could not be written is written by the next flush', () => {
  const { collector, openPane, rows, world } = observed();
  const pane = openPane();
  world.db.exec('PRAGMA query_only = 1');
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  collector.onReport({ paneId: pane.id, cardId: null, status: 'failed' });
  logged.mockRestore();
  world.db.exec('PRAGMA query_only = 0');
  collector.flush();
  expect(rows()).toMatchObject([{ outcome: 'failure', reports: { failed: 1 } }]);
});

test('the start ends the rows whose pane has gone without a word', () => {
  const { openPane, rows, world } = observed();
  const [gone] = [openPane(), openPane()];
  const { updatedAt } = rows()[0]!;
  world.panes.delete(gone.id);
  observed(world).collector.settleOrphans();
  expect(rows()).toMatchObject([{ outcome: 'unknown', endedAt: updatedAt }, { outcome: null }]);
});

test('only agents of the catalogue in real panes get rows, and none while evolution is off', () => {
  const { collector, openPane, rows, world } = observed();
  const others: Partial<Pane>[] = [
    { agentId: null },
    { agentId: 'maestro' },
    { agentId: 'mine' },
    { adapter: 'shell' },
  ];
  for (const fields of others) collector.onPaneMessage(openPane(fields).id, 'user');
  const early = openPane();
  world.settings.enabled = false;
  collector.onCardAssigned('c', openPane().id);
  collector.onReport({ paneId: early.id, cardId: null, status: 'done' });
  expect(rows()).toMatchObject([{ paneId: early.id, outcome: 'success' }]);
});

test('a changed catalogue is a new version, and one that changes back is none', () => {
  const world = testWorld();
  for (const catalogue of [{}, { systemPrompt: 'New.' }, {}]) observed(Object.assign(world, { catalogue })).openPane();
  const { repo, rows, messages } = observed(world);
  const [first, second] = repo.listVersions('pilot');
  expect([first, second]).toMatchObject([{ status: 'ARCHIVED' }, { label: 'v2.0', origin: 'catalog_update' }]);
  expect(rows().map(({ versionId }) => versionId)).toEqual([first!.id, second!.id, second!.id]);
  expect(messages()).toEqual([
    'Baseline v1.0 recorded from the current catalog definition of Piloto.',
    "The app's catalog definition of Piloto changed: recorded as v2.0 (was v1.0).",
  ]);
});
