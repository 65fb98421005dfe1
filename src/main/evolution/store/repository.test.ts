import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { anExecution, testEvolution } from '../testing.ts';
import { createEvolutionRepository } from './repository.ts';

test('a page never ends among rows of the same time', () => {
  const repo = createEvolutionRepository(new DatabaseSync(':memory:'));
  const page = (before?: number) => {
    const { executions, hasMore } = repo.listExecutions({ agentId: '', before, limit: 2 });
    return [executions.map(({ startedAt }) => startedAt), hasMore];
  };
  for (const startedAt of [20, 30, 20]) repo.putExecution(anExecution({ startedAt }));
  expect(page()).toEqual([[30, 20, 20], false]);
  repo.putExecution(anExecution({ startedAt: 10 }));
  expect(page()).toEqual([[30, 20, 20], true]);
  expect(page(20)).toEqual([[10], false]);
});

test('of a version only the status can change', () => {
  const { repo, openPane } = testEvolution();
  openPane();
  const version = repo.listVersions('pilot')[0]!;
  expect(() => repo.putVersion({ ...version, label: 'v9.9' })).toThrow('versions are immutable');
  repo.setVersionStatus(version.id, 'ARCHIVED', 1_800_000_000_123);
  expect(repo.getVersion(version.id)).toEqual({ ...version, status: 'ARCHIVED', statusChangedAt: 1_800_000_000_123 });
  expect(() => repo.setVersionStatus('x', 'ARCHIVED', 1)).toThrow('evolution version x not found');
});

test('the figures are whole and in order, also when rows are written while they are read', async () => {
  const db = new DatabaseSync(':memory:');
  const rows = Array.from({ length: 600 }, (_, at) => anExecution({ startedAt: (at * 7) % 600, outcome: null }));
  const earlier = createEvolutionRepository(db);
  for (const row of rows) earlier.putExecution(row);

  const repo = createEvolutionRepository(db);
  const loading = repo.loadFigures();
  for (const row of [rows[0]!, rows[599]!, anExecution({ startedAt: 600 })])
    repo.putExecution({ ...row, outcome: 'partial' });
  await loading;
  const figures = repo.figures.ofVersion('v');
  expect(figures.map(({ startedAt }) => startedAt)).toEqual(Array.from({ length: 601 }, (_, at) => at));
  expect(figures.filter(({ outcome }) => outcome === 'partial')).toHaveLength(3);
});

test('damaged rows are left out of every view', async () => {
  const { fiveCards, rows, world, load: first } = testEvolution();
  fiveCards();
  await first();
  world.db.prepare(`UPDATE evolution_executions SET data = '{oh' WHERE id = ?`).run(rows()[0]!.id);
  world.db.exec(`UPDATE evolution_events SET data = json_set(data, '$.kind', 'from the future') WHERE seq = 1`);

  const service = await testEvolution(world).load();
  expect(service.overview().agents).toMatchObject([{ executionCount: 4 }]);
  expect(service.agent('pilot').recentExecutions).toHaveLength(4);
  expect(service.timeline({ limit: 50 }).events).toMatchObject([{ kind: 'opportunity_detected' }]);
});
