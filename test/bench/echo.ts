import { writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import type { App } from '../support/window.ts';
import { type Comparison, median, part } from './compare.ts';
import { openShell, openWorkbench } from './workbench.ts';

const ROUNDS = 3;
const KEYS = 60;

/** An agent at work: a line of text ten times a second, and a status line that turns. */
const agent = `let n = 0; setInterval(() => process.stdout.write(
  '\\r\\x1b[K' + (n % 5 ? '' : 'Reading src/main/panes/terminal' + n + '.ts\\n') + '✻⠋⠙⠹'[++n % 4] + ' Thinking… ' + n,
), 20);`;

/** Milliseconds from each key press until its echo is on screen. */
export const press = async (app: App): Promise<number[]> => {
  await app.evaluate(`(() => {
    globalThis.echoes = [];
    const rows = document.activeElement.closest('.xterm').querySelector('.xterm-rows');
    let pressed = 0;
    let text = rows.textContent;
    globalThis.stopEchoes?.();
    const onKey = () => (pressed = performance.now());
    addEventListener('keydown', onKey, true);
    const observer = new MutationObserver(() => {
      if (!pressed || rows.textContent === text) return;
      text = rows.textContent;
      echoes.push(performance.now() - pressed);
      pressed = 0;
    });
    observer.observe(rows, { subtree: true, childList: true, characterData: true });
    globalThis.stopEchoes = () => { observer.disconnect(); removeEventListener('keydown', onKey, true); };
  })()`);
  for (let key = 0; key < KEYS; key++) {
    await app.type('x');
    await wait(30 + Math.random() * 30); // not in step with the frames
  }
  await app.press('Control+U');
  return app.evaluate('echoes');
};

/** From a key press to its echo on screen, with eight other panes that print; against the same without them. */
export const echo = async (): Promise<{ usual: Comparison; slow: Comparison }> => {
  const app = await openWorkbench(1);
  writeFileSync(`${app.folder}/home/agent.js`, agent);
  const alone: number[] = [];
  const busy: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await app.click('.term');
    alone.push(...(await press(app)));
    const others: string[] = [];
    for (let pane = 0; pane < 8; pane++) {
      const id = await openShell(app);
      await app.evaluate(`evu.pane.write('${id}', "'${process.execPath}' agent.js\\r")`);
      others.push(id);
    }
    await app.click('.term');
    await wait(500);
    busy.push(...(await press(app)));
    for (const id of others) await app.evaluate(`evu.pane.close('${id}')`);
  }
  await app.discard();
  return {
    usual: { ours: median(busy), bare: median(alone) },
    slow: { ours: part(busy, 0.95), bare: part(alone, 0.95) },
  };
};
