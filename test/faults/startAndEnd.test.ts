import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { isBuildInUse } from '../../src/runtime/buildInUse.ts';
import { family, isRunning } from '../support/isRunning.ts';
import { newShell, open, run } from '../support/shells.ts';
import { until } from '../support/window.ts';

test('the window closes the app, which leaves nothing running and goes on where it was', async () => {
  const app = await open();
  const pane = await newShell(app);
  const shell = Number(await run(app, pane, 'echo "pid $$"; sleep 1000 &', /pid (\d+)/));
  await app.evaluate('localStorage.setItem("kept", "yes")');
  const processes = family(app.pid);
  expect(processes).toContain(shell);
  expect(isBuildInUse(path.join(import.meta.dirname, '../..'))).toBe(true); // an update leaves it its files

  await app.evaluate('evu.window.close()').catch(() => {}); // the page goes before it answers
  expect(await app.end).toBe(0);
  await until('the end of all processes', () => !processes.some(isRunning));

  const again = await open({ folder: app.folder });
  await again.waitFor('evu.app.snapshot().then(({ panes }) => panes[0].status === "idle")'); // its shell is there
  const { panes } = await again.evaluate('evu.app.snapshot()');
  expect(panes).toMatchObject([{ id: pane, status: 'idle' }]);
  expect(await again.evaluate('localStorage.getItem("kept")')).toBe('yes');
  expect(await again.stop('SIGTERM')).toBe(0);
});

test('a second start on the same folder says so and ends', async () => {
  const app = await open();
  const args = ['src/main/shell/start.js', '--headless', `--user-data-dir=${app.folder}/data`];
  const second = promisify(execFile)(process.execPath, args);
  await expect(second).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Halvek Evu is running already.*\n$/),
  });
  expect(app.ended).toBe(false);
});

test('a web companion whose port is taken costs nothing else, and the window says so', async () => {
  const other = createServer();
  await once(other.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void other.close());
  const { port } = other.address() as AddressInfo;
  const app = await open({ env: { EVU_BRIDGE: '1', EVU_BRIDGE_PORT: `${port}` } });
  await app.sees(`another program uses port ${port}`);
  expect(await run(app, await newShell(app), 'echo "all else $((6*7))"', /all else (42)/)).toBe('42');
});

test('after a crash of the page or the browser the window is there again, and the panes have gone on', async () => {
  const app = await open();
  const pane = await newShell(app);
  await run(app, pane, 'answer=42', /(answer=42)/);
  await app.crash('Page.crash');
  expect(await run(app, pane, 'echo "first $answer"', /first (42)/)).toBe('42');
  await app.crash('Browser.crash');
  expect(await run(app, pane, 'echo "second $answer"', /second (42)/)).toBe('42');
});

test.each([
  ['/nowhere', /No browser found.*\n$/],
  [tmpdir(), /The browser did not start.*EACCES/s], // as a folder "Chromium.app" would be
])('with %s for a browser, the app ends and says why', async (EVU_BROWSER, reason) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'evu-'));
  const env = { ...process.env, EVU_BROWSER };
  const start = promisify(execFile)(process.execPath, ['src/main/shell/start.js', `--user-data-dir=${folder}`], {
    env,
  });
  await expect(start).rejects.toMatchObject({ code: 1, stderr: expect.stringMatching(reason) });
});
