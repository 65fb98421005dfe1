import { mkdirSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { part } from '../bench/compare.ts';
import { newShell, open, run } from '../support/shells.ts';
import { prepareFolder } from '../support/window.ts';
import { openBareTerminals } from './bareTerminals.ts';

const FLOOD = `yes 'a line that is as long as many others are'`;

/** In the page: milliseconds from each `press` until its echo calls `echoed`. */
const ECHOES = `async (press, isOver) => {
  const echoes = [];
  while (!isOver()) {
    const pressed = performance.now();
    await new Promise((resolve) => {
      globalThis.echoed = resolve;
      press();
    });
    echoes.push(performance.now() - pressed);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return echoes;
}`;

test('keys are echoed at once while another pane prints 50 MB', async () => {
  const [app, bare] = [await open(), await openBareTerminals()];
  const [busy, typing] = [await newShell(app), await newShell(app)];
  await run(app, typing, 'echo ready$((1))', /(ready1)/);
  const bareEchoes: Promise<number[]> = bare.evaluate(`(() => {
    const [busy, typing] = shells;
    typing.terminal.onWriteParsed(() => globalThis.echoed?.());
    busy.type("${FLOOD}\\r");
    return (${ECHOES})(() => typing.type('x'), () => globalThis.isOver);
  })()`);
  const { echoes, end } = await app.evaluate(`(async () => {
    let end = 0;
    evu.events.onPaneEvent((event) => {
      if (event.type !== 'data') return;
      if (event.paneId === '${typing}') globalThis.echoed?.();
      else end = event.offset + event.chunk.length;
    });
    evu.pane.write('${busy}', "${FLOOD} | head -c 50000000\\r");
    const echoes = await (${ECHOES})(() => evu.pane.write('${typing}', 'x'), () => end >= 50_000_000);
    return { echoes, end };
  })()`);
  await bare.evaluate('globalThis.isOver = true');
  const bareOnes = await bareEchoes;
  expect(echoes.length).toBeGreaterThan(10);
  // The system may hold up a single key; but none waits for the other pane's output.
  expect(part(echoes, 0.9)).toBeLessThan(50 + 2 * part(bareOnes, 0.9));
  expect(Math.max(...echoes)).toBeLessThan(300 + 4 * Math.max(...bareOnes));
  const kept = await app.evaluate(`evu.pane.scrollback('${busy}')`);
  expect(kept.data.length).toBeLessThanOrEqual(122_880);
  expect(kept.end).toBeGreaterThanOrEqual(end);
});

test('the window waits for no login shell, and whatever starts a program does so for a few seconds only', async () => {
  /** Milliseconds until the window is there, and until a shell in it has found its programs. */
  const start = async (profile: string): Promise<[number, number]> => {
    const folder = prepareFolder();
    const path = `${folder}/home/.local/bin`;
    mkdirSync(path, { recursive: true });
    writeFileSync(`${folder}/home/.bash_profile`, profile);
    const begun = performance.now();
    const app = await open({ folder });
    const opened = performance.now() - begun;
    expect(await run(app, await newShell(app), 'echo "path:$PATH:"', /path:(\S+):\s/)).toContain(path);
    return [opened, performance.now() - begun];
  };
  const [slow, usual] = await Promise.all([start('sleep 60\n'), start('')]); // at once: so both have the same machine
  expect(slow[0]).toBeLessThan(1.25 * usual[0] + 2500);
  expect(slow[1]).toBeLessThan(1.25 * usual[1] + 8000);
});
