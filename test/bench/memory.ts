import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { family } from '../support/isRunning.ts';
import type { App } from '../support/window.ts';
import { openBare } from './bareBrowser.ts';
import type { Comparison } from './compare.ts';
import { serveUiAlone } from './uiAlone.ts';
import { openWorkbench } from './workbench.ts';

/** In MB. What processes share is counted once. */
const memoryOf = (app: App): number => {
  const sizes = [app.pid, ...family(app.pid)].map((pid) => {
    try {
      return Number(/^Pss: +(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))![1]);
    } catch {
      return 0; // it has ended meanwhile
    }
  });
  return sizes.reduce((sum, size) => sum + size, 0) / 1000;
};

/** All processes of the app with six idle panes; against the browser alone with the same page. */
export const memory = async (): Promise<Comparison> => {
  const ours = await openWorkbench(6);
  const bare = await openBare(
    (await serveUiAlone({ 'app:snapshot': await ours.evaluate('evu.app.snapshot()') })).address,
  );
  await bare.resize(1440, 900);
  await wait(10_000); // until both are idle
  const result = { ours: memoryOf(ours), bare: memoryOf(bare) };
  await Promise.all([ours.discard(), bare.discard()]);
  return result;
};
