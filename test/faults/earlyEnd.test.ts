import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startedIn } from '../support/agentsAtWork.ts';
import { launchApp, prepareFolder, until } from '../support/window.ts';

test('told to end while it starts, it does so cleanly', async () => {
  for (const delay of [0, 30, 100, 200, 400, 800]) {
    const folder = prepareFolder();
    const app = launchApp({ folder });
    onTestFinished(() => app.discard());
    await until('its first step', () => existsSync(`${folder}/data/lock.db`));
    await wait(delay);
    expect([
      delay,
      await app.stop('SIGTERM'),
      app.log.replace(/^\[(?:evu-agent|ovix|plugin-bridge)\].*\n/gm, ''),
    ]).toEqual([delay, 0, '']);
    await until('the end of all that it started', () => startedIn(folder).length === 0, 5000);
  }
});
