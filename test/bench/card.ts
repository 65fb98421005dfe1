import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { mock } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { SAVE_DELAY_MS } from '../../src/main/state/core/saveQueue.ts';
import { PushQueue } from '../../src/main/shell/pushQueue.ts';
import { AppState } from '../../src/main/state/index.ts';
import { createSqliteRepository } from '../../src/main/state/repository/index.ts';
import { FakePanes } from '../../src/main/state/testing.ts';
import { SentRows } from '../../src/runtime/rows.ts';
import { compareCalls, type Comparison } from './compare.ts';
import { aYear, MISSIONS } from './year.ts';

/** One card of a year's 10,000 is moved, pushed to the window and saved; against one row written to the same kind of file. */
export const card = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const repo = createSqliteRepository({ folder: `${folder}/ours`, secrets: null });
  const snapshot = { ...(await repo.load()), ...aYear() };
  const rows = new SentRows(['boardCards', 'boardColumns']);
  const pushes = new PushQueue((channel, payload) => JSON.stringify({ channel, rows: rows.pack(payload) }));
  const state = new AppState({
    snapshot,
    repo,
    panes: new FakePanes(),
    broadcast: (...push) => pushes.push(...push),
    onMark: (list, id) => rows.changed(list, id),
  });
  repo.save(snapshot);

  const { db } = createSqliteRepository({ folder: `${folder}/bare`, secrets: null });
  const write = db.prepare('INSERT OR REPLACE INTO board_cards (id, mission_id, data, ord) VALUES (?, ?, ?, ?)');
  const row = JSON.stringify(snapshot.boardCards[0]);

  mock.timers.enable({ apis: ['setTimeout'] }); // the app gathers changes before it saves them; here, each counts
  let moves = 0;
  const result = await compareCalls(
    async () => {
      const mark = pushes.mark();
      const mission = `m${moves % MISSIONS}`; // another card each time: they note it
      const first = `${mission}-${Math.floor(moves++ / MISSIONS)}`; // so all behind it are numbered anew
      state.board.boardCardMove(first, `${mission}-Later`, undefined, 'maestro');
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
