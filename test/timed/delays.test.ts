import { mkdirSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { newShell, open, run } from '../support/shells.ts';
import { prepareFolder } from '../support/window.ts';

test('keys are echoed at once while another pane prints 50 MB', async () => {
  const app = await open();
  const [busy, typing] = [await newShell(app), await newShell(app)];
  await run(app, typing, 'echo ready$((1))', /(ready1)/);
  const { echoes, end } = await app.evaluate(`(async () => {
    let end = 0;
    let echoed = () => {};
    evu.events.onPaneEvent((event) => {
      if (event.type !== 'data') return;
      if (event.paneId === '${typing}') echoed();
      else end = event.offset + event.chunk.length;
    });
    evu.pane.write('${busy}', "yes 'a line that is as long as many others are' | head -c 50000000\\r");
    const echoes = [];
    while (end < 50_000_000) {
      const pressed = performance.now();
      await new Promise((resolve) => {
        echoed = resolve;
        evu.pane.write('${typing}', 'x');
      });
      echoes.push(performance.now() - pressed);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    return { echoes, end };
  })()`);
  expect(echoes.length).toBeGreaterThan(10);
  // The system may hold up a single key; but none waits for the other pane's output.
  echoes.sort((a: number, b: number) => a - b);
  expect(echoes[Math.floor(echoes.length * 0.9)]).toBeLessThan(100);
  expect(echoes.at(-1)).toBeLessThan(300);
  const kept = await app.evaluate(`evu.pane.scrollback('${busy}')`);
  expect(kept.data.length).toBeLessThanOrEqual(122_880);
  expect(kept.end).toBeGreaterThanOrEqual(end);
});

test('the window waits for no login shell, and whatever starts a program does so for a few seconds only', async () => {
  const folder = prepareFolder();
  mkdirSync(`${folder}/home/.local/bin`, { recursive: true });
  const begun = Date.now();
  await (await open({ folder })).quit();
  const usual = Date.now() - begun;
  writeFileSync(`${folder}/home/.bash_profile`, 'sleep 60\n');
  const app = await open({ folder });
  expect(Date.now() - begun - usual).toBeLessThan(usual + 2000);
  const path = `${folder}/home/.local/bin`;
  expect(await run(app, await newShell(app), 'echo "path:$PATH:"', /path:(\S+):\s/)).toContain(path);
  expect(Date.now() - begun - usual).toBeLessThan(usual + 8000);
});
