import { expect, test } from 'vitest';
import type { MemorySnapshot } from './governor.ts';
import { MemoryPressureMonitor } from './pressureMonitor.ts';

const MIB = 1024 ** 2;

const pane = (id: string, missionId: string | null, status: 'idle' | 'thinking' = 'idle') => ({
  id,
  label: `pane-${id}`,
  missionId,
  byPerson: false,
  status,
  closedAt: null as number | null,
});

const setUp = () => {
  const world = {
    clock: 0,
    available: 50,
    panes: [pane('a', 'A', 'thinking'), pane('b', 'B'), pane('c', null)],
    sizes: {} as Record<string, number>,
    silent: {} as Record<string, number>,
    pushes: 0,
    reports: [] as [string, string][],
    wait: Promise.resolve(),
  };
  const monitor = new MemoryPressureMonitor({
    governor: {
      snapshot: async () => {
        await world.wait;
        return {
          host: { totalBytes: 100 * MIB, availableBytes: world.available * MIB },
          panes: Object.entries(world.sizes).map(([paneId, mib]) => ({ paneId, rssBytes: mib * MIB })),
        } as MemorySnapshot;
      },
    },
    panes: () => world.panes,
    paneSilentMs: (id) => world.silent[id] ?? null,
    publishSnapshot: () => world.pushes++,
    reportToMaestro: (missionId, summary) => world.reports.push([missionId, summary]),
    now: () => world.clock,
  });
  /** A sample, and the missions that hear of it. */
  const sampleAt = async (available: number) => {
    world.available = available;
    world.clock += 5000;
    world.reports = [];
    await monitor.sample();
    return world.reports.map(([missionId]) => missionId);
  };
  return { world, monitor, sampleAt };
};

test('each level is told once, when it is entered', async () => {
  const { world, sampleAt } = setUp();
  expect(await sampleAt(50)).toEqual([]);
  expect(await sampleAt(20)).toEqual(['A', 'B']);
  expect(world.reports[0]![1]).toBe(
    'Memory pressure is tight: 20 MiB available of 100 MiB. No pane was closed; review active panes before starting more work.',
  );
  expect(await sampleAt(20)).toEqual([]);
  expect(await sampleAt(5)).toEqual(['A', 'B']);
  expect(world.reports[0]![1]).toContain('No safely idle pane is eligible');
  expect(await sampleAt(50)).toEqual([]);
  expect(await sampleAt(20)).toEqual(['A', 'B']);
  expect(world.pushes).toBe(6);
});

test('the largest pane that has long been idle is proposed to its own mission', async () => {
  const { world, sampleAt } = setUp();
  world.panes.push(pane('e', 'B'), pane('d', 'B'), { ...pane('closed', 'B'), closedAt: 1 });
  world.sizes = { a: 5000, b: 1200, c: 5000, d: 900, e: 900, closed: 5000 };
  world.silent = { a: 1e6, b: 60_000, c: 1e6, d: 180_000, e: 180_000, closed: 1e6 };
  expect(await sampleAt(5)).toEqual(['B']);
  expect(world.reports[0]![1]).toContain('close idle pane pane-d (d) to reclaim about 900 MiB');
});

test('without a working pane it looks only every 30 s', async () => {
  const { world, sampleAt } = setUp();
  world.panes = [pane('b', 'B')];
  for (let tick = 0; tick < 13; tick++) await sampleAt(50);
  expect(world.pushes).toBe(3);
  world.panes = [pane('b', 'B', 'thinking')];
  await sampleAt(50);
  expect(world.pushes).toBe(4);
});

test('a sample that is still running when the monitor ends says nothing more', async () => {
  const { world, monitor, sampleAt } = setUp();
  const { promise, resolve } = Promise.withResolvers<void>();
  world.wait = promise;
  const sampled = sampleAt(5);
  await monitor.sample(); // one at a time: this one returns at once
  monitor.dispose();
  resolve();
  expect([await sampled, world.pushes]).toEqual([[], 0]);
});
