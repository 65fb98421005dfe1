import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { median } from '../bench/compare.ts';
import { openWorkspace } from '../support/agentsAtWork.ts';
import { family } from '../support/isRunning.ts';
import { startApp, until, type App } from '../support/window.ts';
import { openBareTerminals } from './bareTerminals.ts';

/** Everything that a program can say to a terminal, sensible or not. It runs in the pane. */
const flood = `
  import { once } from 'node:events';
  const print = async (data) => process.stdout.write(data) || once(process.stdout, 'drain');
  const megabytes = Number(process.argv[2]);
  const line = 'flood \\x1b[31mred\\x1b[0m 🌍 '.repeat(5) + '\\n';
  for (let sent = 0; sent < megabytes * 1e6; sent += 100_000) await print(line.repeat(100_000 / Buffer.byteLength(line)));
  for (let sent = 0; sent < 10; sent++) await print('x'.repeat(1_000_000)); // one line
  const next = ((seed) => () => (seed = (seed * 48271) % 2147483647))(1);
  for (let sent = 0; sent < 20; sent++) await print(Buffer.from(Array.from({ length: 50_000 }, () => next() >> 8)));
  const ends = '@ABCDEFGHIJKLMPSTXZabcdefghilmnpqrstuvwxyz{|}~\`'; // every control sequence that there is
  for (const start of ['', '?', '>', '=', '!', '$', ' ', '"', '\\''])
    for (const numbers of ['', '0', '1', '7', '47', '1049', '2004', '2026', '99999999999', '1;1', '5;2;3;4;5;6;7'])
      for (const end of ends) await print('\\x1b[' + start + numbers + end + 'text');
  const strings = ['\\x1b]0;' + 't'.repeat(1e6), '\\x1b]52;c;aGVsbG8=\\x07', '\\x1bP' + 'q'.repeat(1e6), '\\x1b\\\\', '\\x1b_x\\x1b\\\\', '\\x1b#8', '\\x1b(0'];
  for (const text of strings) await print(text);
  await print('\\x18\\x1b\\\\\\x1bc'); // and back to the beginning
`;

const MEGABYTES = Number(process.env.EVU_FLOOD ?? 50);

/** Of all processes of the app, in MB. */
const memory = ({ pid }: App): number =>
  [pid, ...family(pid)]
    .map((id) => {
      try {
        return Number(/Pss:\s+(\d+)/.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1] ?? 0) / 1024;
      } catch {
        return 0; // it has ended meanwhile
      }
    })
    .reduce((sum, each) => sum + each, 0);

/** Some 36 ms on a quiet machine. */
const TWO_FRAMES = `new Promise((drawn) => {
  const start = performance.now();
  requestAnimationFrame(() => requestAnimationFrame(() => drawn(performance.now() - start)));
})`;

test('whatever a program prints, the window stays fluent and the pane usable', async () => {
  const app = await startApp();
  onTestFinished(() => app.discard());
  const bare = await openBareTerminals();
  writeFileSync(`${app.folder}/flood.mjs`, flood);
  const workspaceId = await openWorkspace(app, `${app.folder}/home`);
  const request = { workspaceId, adapter: 'shell', engine: 'real' };
  const { id } = await app.evaluate(`evu.pane.create(${JSON.stringify(request)})`);
  const type = (text: string) => app.evaluate(`evu.pane.write('${id}', ${JSON.stringify(`${text}\r`)})`);
  await type('echo ready-$((1+1))');
  await app.sees('ready-2');
  const before = memory(app);

  await type(`'${process.execPath}' '${app.folder}/flood.mjs' ${MEGABYTES}; stty sane; touch '${app.folder}/done'`);
  await bare.evaluate(
    `shells[0].type("while :; do '${process.execPath}' '${app.folder}/flood.mjs' ${MEGABYTES}; done\\r")`,
  );
  const frames: number[][] = []; // ours and the bare page's, drawn at once
  const isDone = async () => {
    frames.push(await Promise.all([app, bare].map((page) => page.evaluate(TWO_FRAMES))));
    return existsSync(`${app.folder}/done`);
  };
  await until('the end of the flood', isDone, 100_000);
  await app.picture('dist/pictures/flood.png');
  await wait(500);
  await type('\x15clear; echo calm-$((1+1))');
  await app.sees('calm-2');
  await app.picture('dist/pictures/calm.png');

  const [ours, bares] = [0, 1].map((page) => median(frames.map((times) => times[page]!)));
  expect(ours).toBeLessThan(100 + 4 * bares!);
  await app.send('HeapProfiler.collectGarbage');
  await until('the memory to return', () => memory(app) < before + 200);
});
