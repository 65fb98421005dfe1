import { rmSync, writeFileSync } from 'node:fs';
import { type App, prepareFolder, startApp } from '../support/window.ts';
import { openBare } from './bareBrowser.ts';
import { compare, type Comparison } from './compare.ts';
import { serveUiAlone } from './uiAlone.ts';

/** When the largest text of the screen was painted, in milliseconds since 1970. */
const firstScreen = (app: App): Promise<number> =>
  app.evaluate(`new Promise((resolve) => setTimeout(() => {
    const observer = new PerformanceObserver((list) => {
      resolve(performance.timeOrigin + list.getEntries().at(-1).startTime);
    });
    observer.observe({ type: 'largest-contentful-paint', buffered: true });
  }, 700))`);

const timed = async (open: () => Promise<App>): Promise<number> => {
  const start = Date.now();
  const app = await open();
  const painted = await firstScreen(app);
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
  return result;
};
