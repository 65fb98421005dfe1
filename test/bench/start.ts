import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createSqliteRepository } from '../../src/main/state/repository/index.ts';
import { family } from '../support/isRunning.ts';
import { type App, prepareFolder, startApp } from '../support/window.ts';
import { openBare } from './bareBrowser.ts';
import { compare, type Comparison, median } from './compare.ts';
import { serveUiAlone } from './uiAlone.ts';
import { aYear } from './year.ts';

/** When the largest text of the screen was painted, in milliseconds since 1970. */
const firstScreen = (app: App): Promise<number> =>
  app.evaluate(`new Promise(async (resolve) => {
    while (!document.querySelector('.window')) await new Promise(requestAnimationFrame); // not "Loading…"
    await new Promise((painted) => setTimeout(painted, 700));
    const observer = new PerformanceObserver((list) => {
      resolve(performance.timeOrigin + list.getEntries().at(-1).startTime);
    });
    observer.observe({ type: 'largest-contentful-paint', buffered: true });
  })`);

export const timed = async (open: () => Promise<App>, look?: (app: App) => void): Promise<number> => {
  const start = Date.now();
  const app = await open();
  const painted = await firstScreen(app);
  look?.(app);
  await app.quit();
  return painted - start;
};

/** From `npm start`, with all installed, to the first screen; against the browser alone that shows the same, through npm too. */
export const start = async (): Promise<Comparison> => {
  const [ours, bare] = [prepareFolder(), prepareFolder()];
  const first = await startApp({ folder: ours });
  const { address } = await serveUiAlone({ 'app:snapshot': await first.evaluate('evu.app.snapshot()') });
  await first.quit();
  writeFileSync(`${bare}/package.json`, '{ "scripts": { "start": "exec" } }'); // `npm exec` would take 0.3 s longer
  const result = await compare(
    () => timed(() => startApp({ folder: ours, byNpm: true })),
    () => timed(() => openBare(address, bare, ['npm', '--prefix', bare, 'start', '--'])),
  );
  for (const folder of [ours, bare]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return { ...result, note: `first script ${firstScriptSize()} KB` };
};

/** A second start whose login shell takes 2 s, as with a version manager in the profile; against one that answers at once. */
export const shell = async (): Promise<Comparison> => {
  const [slow, quick] = [prepareFolder(), prepareFolder()];
  writeFileSync(`${slow}/home/.bash_profile`, 'sleep 2\n');
  const [ours, bare] = [slow, quick].map((folder) => () => timed(() => startApp({ folder, byNpm: true })));
  const result = await compare(ours!, bare!);
  for (const folder of [slow, quick]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return result;
};

/** The bare side loads our UI too, so a heavier one would improve the ratio. */
const firstScriptSize = (): number => {
  const ui = path.join(import.meta.dirname, '../../dist/ui');
  const scripts = readFileSync(`${ui}/index.html`, 'utf8').match(/assets\/[^"]+\.js/g)!;
  return Math.round(scripts.reduce((sum, script) => sum + statSync(`${ui}/${script}`).size, 0) / 1000);
};

/** Of the main process, in MB. */
const residentSize = (app: App): number => {
  const isMain = (pid: number) => /^node\0.*start\.js/.test(readFileSync(`/proc/${pid}/cmdline`, 'utf8'));
  const status = readFileSync(`/proc/${family(app.pid).find(isMain)!}/status`, 'utf8');
  return Number(/^VmRSS:\s+(\d+)/m.exec(status)![1]) / 1000;
};

/** Once all that a start brings has been done, and collected: that comes some 20 s later. */
const restingSize = async (folder: string): Promise<number> => {
  const app = await startApp({ folder, byNpm: true });
  await wait(30_000);
  const size = residentSize(app);
  await app.quit();
  return size;
};

/** The start, and the main process's memory after it and at rest, with a year's state; against a small state. */
export const year = async (): Promise<{ time: Comparison; memory: Comparison; atRest: Comparison }> => {
  const [large, small] = [prepareFolder(), prepareFolder()];
  const repository = createSqliteRepository({ folder: `${large}/data`, secrets: null });
  repository.save({ ...(await repository.load()), ...aYear() });
  repository.db.close();

  const sizes = new Map([large, small].map((folder) => [folder, [] as number[]]));
  const startIn = (folder: string) => () =>
    timed(
      () => startApp({ folder, byNpm: true }),
      (app) => sizes.get(folder)!.push(residentSize(app)),
    );
  const time = await compare(startIn(large), startIn(small));
  const atRest = { ours: await restingSize(large), bare: await restingSize(small) };
  for (const folder of [large, small]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return { time, memory: { ours: median(sizes.get(large)!), bare: median(sizes.get(small)!) }, atRest };
};
