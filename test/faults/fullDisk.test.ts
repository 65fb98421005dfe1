import { execFileSync } from 'node:child_process';
import { expect, onTestFinished, test } from 'vitest';
import { startApp } from '../support/window.ts';

test('when nothing can be written, it says so, goes on, and saves everything once there is space', async () => {
  const app = await startApp();
  onTestFinished(() => app.discard());
  const setVoice = (name: string) => app.evaluate(`evu.settings.set({ maestroVoiceName: '${name}' })`);
  /** A file may grow no larger than this: to the app, a full disk that can be had without being root. */
  const limitFiles = (size: string) => execFileSync('prlimit', ['--pid', `${app.pid}`, `--fsize=${size}:`]);

  await setVoice('before');
  limitFiles('0');
  await setVoice('while full');
  await app.sees('Changes cannot be saved');
  await app.picture('dist/pictures/fullDisk.png');

  limitFiles('unlimited');
  await setVoice('with space');
  await app.waitFor(`!document.body.innerText.includes('Changes cannot be saved')`);
  await app.stop('SIGKILL');

  const again = await startApp({ folder: app.folder });
  onTestFinished(() => again.discard());
  expect((await again.evaluate('evu.app.snapshot()')).settings.maestroVoiceName).toBe('with space');
});
