import { mkdirSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startedIn } from '../support/agentsAtWork.ts';
import { prepareDay } from '../support/fullDay.ts';
import { isRunning } from '../support/isRunning.ts';
import { privateFolders, quitsClean } from '../support/quitsClean.ts';
import { lacks } from '../support/systemPackages.ts';
import { until } from '../support/window.ts';

const ROUNDS = Number(process.env.EVU_KILLS ?? 3);

test.skipIf(lacks('certificates'))(
  'killed at any moment of the day, it starts again with all that was there, and nothing of before runs on; a quit in mid-turn leaves nothing',
  async () => {
    const day = await prepareDay();
    onTestFinished(day.end);
    const { folder, relay } = day;
    let app = await day.start();
    const { phone } = await day.setUp(app);
    const kept = () =>
      app.evaluate(`Promise.all([evu.bots.list(), evu.bots.taughtSkills(), evu.bots.schedules(), evu.plugins.list(),
        evu.webSessions.list(), evu.remote.listDevices()]).then(([{ bots }, skills, { schedules }, { plugins }, { accounts, grants }, phones]) =>
        [bots, skills, schedules, plugins, accounts, grants, phones].map((list) => list.length))`);
    const before = await kept();
    expect(before).toEqual([2, 1, 1, 1, 1, 1, 1]);

    for (let round = 0; round < ROUNDS; round++) {
      const missionId = await day.begin(app);
      await wait(round * Math.random() * 5000); // at first as soon as the mission has started
      const stranded = startedIn(folder);
      // As when it is killed while it takes a picture of the desktop.
      mkdirSync(`${folder}/tmp/evu-scratch/evu-capture-${app.pid}-abcdef`, { recursive: true, mode: 0o700 });
      const homes = privateFolders(folder);
      await app.stop('SIGKILL');
      app = await day.start();
      await until('the end of all that ran before', () => !stranded.some(({ pid }) => isRunning(pid)), 5000);
      const left = () => privateFolders(folder).filter((name) => homes.includes(name));
      await until('the end of their homes', () => left().length === 0, 5000).catch(() => {});
      expect(left()).toEqual([]); // names what stayed
      for (const name of ['evu.db', 'context.db']) {
        const database = new DatabaseSync(`${folder}/data/${name}`, { readOnly: true });
        expect(database.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' });
        database.close();
      }
      expect(await kept()).toEqual(before);
      const { missions, panes } = await app.evaluate('evu.app.snapshot()');
      expect(missions.find(({ id }: { id: string }) => id === missionId).status).toBe('paused');
      expect(panes.filter(({ status }: { status: string }) => status === 'thinking')).toEqual([]);
      expect((await app.evaluate('evu.bots.activeRuns()')).runs).toEqual([]);
      await until('the link to the phone', () => relay.hasDesktop);
      await phone.call('snapshot');
    }

    await day.begin(app);
    await day.allAtWork();
    await quitsClean(app);
  },
);
