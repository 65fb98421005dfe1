import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSqliteRepository } from '../repository/index.ts';
import { defaultSnapshot } from '../settings/defaults.ts';
import { aCard } from '../testRecords.ts';
import { ALL_STATE_DOMAINS, type Dirty } from './domains.ts';
import { SaveQueue } from './saveQueue.ts';

beforeEach(() => vi.useFakeTimers({ now: 0 }));
afterEach(() => vi.useRealTimers());

/**
 * A queue whose saves are noted as "400 panes,meta", with a "~" where none waits for the disk; they fail while `failing` is
 * set.
 */
const recorded = () => {
  const log: string[] = [];
  const disk = { failing: false };
  const queue = new SaveQueue({
    save: (dirty: Dirty, waits: boolean) => {
      if (disk.failing) throw new Error('disk full');
      const names = [...dirty].map(([domain, rows]) => (rows === 'all' ? domain : `${domain}:${[...rows].join('+')}`));
      log.push(`${waits ? '' : '~'}${Date.now()} ${names.toSorted().join()}`);
    },
    onError: () => log.push(`${Date.now()} failed`),
    now: Date.now,
  });
  return { queue, log, disk };
};

test('a burst is saved once, 400 ms after its end, and a stream without a pause every 2 s', () => {
  const { queue, log } = recorded();
  for (let n = 0; n < 3; n++) {
    queue.mark('panes');
    vi.advanceTimersByTime(100);
  }
  vi.advanceTimersByTime(10_000);
  expect(log).toEqual(['600 meta,panes']);

  vi.setSystemTime(0);
  for (let time = 0; time < 5000; time += 100) {
    queue.markRow('missions', 'm');
    vi.advanceTimersByTime(100);
  }
  expect(log.slice(1)).toEqual(['2000 missions:m', '4000 missions:m']);
});

test('a whole domain includes its rows, and no name stands for every domain', () => {
  const { queue, log } = recorded();
  queue.markRow('tasks', 'a');
  queue.markRow('boardCards', 'b');
  queue.markRow('boardCards', 'c');
  queue.mark('tasks');
  queue.markRow('tasks', 'd');
  queue.flush();
  queue.mark();
  queue.flush();
  queue.flush();
  expect(log).toEqual(['0 boardCards:b+c,meta,tasks', `0 ${ALL_STATE_DOMAINS.toSorted().join()}`]);
});

test('what a request changes is saved before its answer, what it changes at once before its further work', async () => {
  const { queue, log } = recorded();
  queue.markRow('panes', 'busy');
  expect(await queue.answerSaved(() => 'a key press')).toBe('a key press');
  expect(log).toEqual([]);
  const work = Promise.withResolvers<void>();
  const started = queue.answerSaved(async () => {
    queue.markRow('missions', 'planned');
    await work.promise;
    queue.markRow('missions', 'failed');
    throw new Error('no agent');
  });
  expect(log).toEqual(['~0 meta,missions:planned,panes:busy']);
  work.resolve();
  await expect(started).rejects.toThrow('no agent');
  expect(log.slice(1)).toEqual(['~0 missions:failed']);
  vi.advanceTimersByTime(60_000);
  expect(log.slice(2)).toEqual(['400 meta']);
});

test('a failed save keeps its marks: the next change saves them, or half a minute does', () => {
  const { queue, log, disk } = recorded();
  disk.failing = true;
  queue.markRow('tasks', 'a');
  vi.advanceTimersByTime(1000);
  queue.markRow('tasks', 'b');
  vi.advanceTimersByTime(1000);
  disk.failing = false;
  vi.advanceTimersByTime(60_000);
  expect(log).toEqual(['400 failed', '1400 failed', '31400 meta,tasks:a+b']);
});

test('what a full disk refuses is in the file soon after there is room again', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-full-'));
  const repo = createSqliteRepository({ folder, secrets: null });
  const snapshot = defaultSnapshot();
  repo.save(snapshot);
  const errors: unknown[] = [];
  const queue = new SaveQueue({
    save: (dirty) => repo.save(snapshot, dirty),
    onError: (error) => errors.push(error),
    now: Date.now,
  });

  const { page_count: pages } = repo.db.prepare('PRAGMA page_count').get()!;
  repo.db.exec(`PRAGMA max_page_count = ${String(pages)}`);
  snapshot.boardCards = [aCard({ description: 'x'.repeat(100_000) })];
  queue.markRow('boardCards', 'card1');
  vi.advanceTimersByTime(400);
  expect(String(errors)).toContain('full');
  expect((await repo.load()).boardCards).toEqual([]);

  repo.db.exec('PRAGMA max_page_count = 100000');
  vi.advanceTimersByTime(30_000);
  expect((await repo.load()).boardCards).toEqual(snapshot.boardCards);
  expect(errors).toHaveLength(1);
  repo.db.close();
  rmSync(folder, { recursive: true });
});
