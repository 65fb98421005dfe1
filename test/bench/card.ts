import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { mock } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { SAVE_DELAY_MS } from '../../src/main/state/core/saveQueue.ts';
import { WindowPushes } from '../../src/main/shell/windowPushes.ts';
import { AppState } from '../../src/main/state/index.ts';
import { createSqliteRepository } from '../../src/main/state/repository/index.ts';
import { aCard, aColumn, aMission, FakePanes } from '../../src/main/state/testing.ts';
import { SentRows } from '../../src/runtime/rows.ts';
import { compareCalls, type Comparison } from './compare.ts';

const CARDS = 10_000;

/** One card among 10,000 is moved, pushed to the window and saved; against one row written to the same kind of file. */
export const card = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const repo = createSqliteRepository({ folder: `${folder}/ours`, secrets: null });
  const snapshot = await repo.load();
  snapshot.missions = [aMission()];
  snapshot.boardColumns = ['A', 'B'].map((id, order) => aColumn({ id, order }));
  snapshot.boardCards = Array.from({ length: CARDS }, (_, n) => aCard({ id: `c${n}`, columnId: 'A', order: n }));
  const rows = new SentRows();
  const pushes = new WindowPushes((channel, payload) => JSON.stringify({ channel, rows: rows.pack(payload) }));
  const state = new AppState({ snapshot, repo, panes: new FakePanes(), broadcast: (...push) => pushes.push(...push) });
  repo.save(snapshot);

  const { db } = createSqliteRepository({ folder: `${folder}/bare`, secrets: null });
  const write = db.prepare('INSERT OR REPLACE INTO board_cards (id, mission_id, data, ord) VALUES (?, ?, ?, ?)');
  const row = JSON.stringify(snapshot.boardCards[0]);

  mock.timers.enable({ apis: ['setTimeout'] }); // the app gathers changes before it saves them; here, each counts
  let moves = 0;
  const result = await compareCalls(
    async () => {
      const mark = pushes.mark();
      state.board.boardCardMove(`c${CARDS - ++moves}`, 'B', undefined, 'maestro'); // another each time: they note it
      pushes.sendSince(mark); // a list this long rests between two pushes, and most rounds would have none
      await turn();
      mock.timers.tick(SAVE_DELAY_MS);
    },
    () => write.run('c', 'm', row, moves),
    400,
  );
  mock.timers.reset();
  repo.db.close();
  db.close();
  rmSync(folder, { recursive: true });
  return result;
};
