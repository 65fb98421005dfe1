import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as wait } from 'node:timers/promises';
import type { BoardCard } from '@halvek/shared/domain/board';
import { test } from 'vitest';
import { prepareProject, startedIn, startMission } from '../support/agentsAtWork.ts';
import { isRunning } from '../support/isRunning.ts';
import { launchApp, startApp, until, type App } from '../support/window.ts';

/** Of each of the two apps. */
const ROUNDS = Number(process.env.EVU_KILLS ?? 10);

const many = (step: (index: number) => object) => Array.from({ length: 3000 }, (_, index) => step(index));

/** Both agents change the board without a pause, and neither heeds a polite request to end. */
const work = (missionId: string) => ({
  maestro: [
    [
      { ignoreTerm: true },
      {
        mcp: 'board_columns_set',
        args: { missionId, columns: ['Backlog', 'In development'] },
        save: { backlog: 'columns.0.columnId', dev: 'columns.1.columnId' },
      },
      {
        mcp: 'board_card_create',
        args: { missionId, columnId: '$backlog', type: 'task', title: missionId },
        save: { card: 'cardId' },
      },
      { mcp: 'pane_create', args: { agentId: 'pilot', cardId: '$card' }, save: { pilot: 'paneId' } },
      { mcp: 'board_card_update', args: { cardId: '$card', assigneePaneId: '$pilot' } },
      { mcp: 'pane_send', args: { paneId: '$pilot', prompt: 'Build' } },
      ...many((index) => ({ mcp: 'board_card_update', args: { cardId: '$card', note: `note ${index}` } })),
    ],
  ],
  pilot: [
    [
      { ignoreTerm: true },
      ...many((index) => ({
        mcp: 'board_card_move',
        args: { cardId: '$card', columnId: index % 2 ? '$backlog' : '$dev' },
      })),
    ],
  ],
});

/** The scratch folder itself stays, so that no other user takes its name. */
const filesIn = (folder: string) =>
  readdirSync(folder).flatMap((name) => (name === 'evu-scratch' ? readdirSync(`${folder}/${name}`) : name));

const cards = async (app: App): Promise<BoardCard[]> => (await app.evaluate('evu.app.snapshot()')).boardCards;

test.concurrent.for([1, 2])(
  'killed at any moment while agents work, it starts again with all that was on the screen, and nothing runs on (%i)',
  async (_, { expect, onTestFinished, signal }) => {
    const { folder, env } = prepareProject();
    mkdirSync(`${folder}/tmp`);
    const options = { folder, env: { ...env, TMPDIR: `${folder}/tmp` } };
    let seen: BoardCard[] = [];
    // Also when the time is up in the middle of a start.
    onTestFinished(async () => {
      for (const { pid } of startedIn(folder)) process.kill(pid, 'SIGKILL');
      await until('the end of all', () => startedIn(folder).length === 0);
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    });

    for (let round = 0; round <= ROUNDS; round++) {
      signal.throwIfAborted();
      if (round % 3 === 2) {
        const starting = launchApp(options);
        await wait(Math.random() * 1500);
        await starting.stop('SIGKILL');
      }
      const leftBehind = startedIn(folder);
      const filesBefore = filesIn(`${folder}/tmp`);
      signal.throwIfAborted();
      const running = await startApp(options);
      const database = new DatabaseSync(`${folder}/data/evu.db`, { readOnly: true });
      expect(database.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' });
      database.close();

      const stored = new Map((await cards(running)).map((card) => [card.id, card]));
      for (const { id, activity } of seen) {
        expect(stored.get(id)?.activity.slice(0, activity.length) ?? []).toEqual(activity);
      }
      await until('the end of all that ran before', () => !leftBehind.some(({ pid }) => isRunning(pid)), 5000);
      expect(filesIn(`${folder}/tmp`).filter((name) => filesBefore.includes(name))).toEqual([]);
      if (round === ROUNDS) break;

      const missionId = await startMission(running, work);
      const notes = async () => (seen = await cards(running)).flatMap(({ activity }) => activity).length;
      const before = await notes();
      // Every other time before the agents are there.
      if (round % 2 === 0) await until('the agents at work', async () => (await notes()) > before + 10);
      const end = Date.now() + Math.random() * 6000;
      while (Date.now() < end) {
        await notes();
        await running.evaluate(`evu.mission.sendMessage('${missionId}', 'Go on')`);
        await wait(Math.random() * 100);
      }
      await running.stop('SIGKILL');
    }
  },
);
