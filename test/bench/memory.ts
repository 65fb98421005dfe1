import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { family } from '../support/isRunning.ts';
import { type App, startApp } from '../support/window.ts';
import { openBare } from './bareBrowser.ts';
import type { Comparison } from './compare.ts';
import { serveUiAlone } from './uiAlone.ts';
import { openWorkbench } from './workbench.ts';

/** In MB. Without the programs' files: each process is charged a share of those, which depends on who else runs. */
const memoryOfProcess = (pid: number): number => {
  try {
    return Number(/^Pss_Anon: +(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))![1]) / 1000;
  } catch {
    return 0; // it has ended meanwhile
  }
};

const memoryOf = (app: App): number =>
  [app.pid, ...family(app.pid)].reduce((sum, pid) => sum + memoryOfProcess(pid), 0);

/** All processes of the app with six idle panes; against the browser alone with the same page. */
export const memory = async (): Promise<Comparison> => {
  const first = await startApp(); // only an app that was quit leaves its files compiled; the first run takes 30 MB more
  await first.quit();
  await first.discard();
  const ours = await openWorkbench(6);
  const bare = await openBare(
    (await serveUiAlone({ 'app:snapshot': await ours.evaluate('evu.app.snapshot()') })).address,
  );
  await bare.resize(1440, 900);
  await wait(10_000); // until both are idle
  // Else it is by chance whether a page still holds what it has done with.
  await Promise.all([ours, bare].map((app) => app.send('HeapProfiler.collectGarbage')));
  const result = { ours: memoryOf(ours), bare: memoryOf(bare) };
  await Promise.all([ours.discard(), bare.discard()]);
  return result;
};
