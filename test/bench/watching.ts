import { readFileSync, writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { family } from '../support/isRunning.ts';
import { type App, prepareFolder } from '../support/window.ts';
import { openBare, serve } from './bareBrowser.ts';
import { serveShells, writeTerminalPage } from './bareTerminals.ts';
import type { Comparison } from './compare.ts';
import { openWorkbench, sizeOfPane } from './workbench.ts';

const WATCH_MS = 8000;

/** An agent that draws its whole screen ten times a second, out of step with the others. */
const repaint = `const { columns, rows } = process.stdout;
let n = 0;
const row = (_, at) => '\\x1b[3' + (at % 7 + 1) + 'm' + ('step ' + (n + at) + ' of the work, ').repeat(9).slice(0, columns - 1) + '\\x1b[m';
const draw = () => process.stdout.write('\\x1b[H' + Array.from({ length: rows }, row, n++).join('\\r\\n'));
setTimeout(() => setInterval(draw, 100), Math.random() * 100);`;

const page = `<style>
  #root { display: grid; grid-template-columns: repeat(3, 1fr); gap: 8px }
  i { display: block; margin: 12px; width: 6px; height: 6px; border-radius: 50%; background: #0cf; animation: pulse 1.8s ease-out infinite }
  @keyframes pulse { from { transform: scale(1); opacity: 0.55 } 70%, to { transform: scale(2.6); opacity: 0 } }
</style>${'<div><i></i><section></section></div>'.repeat(9)}`;

/** Milliseconds that the app and its browser have computed; the programs in its panes are not its own work. */
const cpuTime = (app: App): number =>
  [app.pid, ...family(app.pid)].reduce((sum, pid) => {
    try {
      if (readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('repaint.js')) return sum;
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
      return sum + (Number(fields[11]) + Number(fields[12])) * 10;
    } catch {
      return sum; // it has ended meanwhile
    }
  }, 0);

/** What each takes of a core over the same seconds, in %. */
export const cpuOf = async (...apps: App[]): Promise<number[]> => {
  await wait(4000); // until all that a start brings has been done
  const before = apps.map(cpuTime);
  await wait(WATCH_MS);
  return apps.map((app, at) => ((cpuTime(app) - before[at]!) / WATCH_MS) * 100);
};

const watch = async (app: App, page: App): Promise<Comparison> => {
  const start = performance.now();
  const serving = process.cpuUsage(); // this process is the bare side's server
  const [ours, bare] = await cpuOf(app, page);
  const { user, system } = process.cpuUsage(serving);
  return { ours: ours!, bare: bare! + (user + system) / 10 / (performance.now() - start) };
};

/** CPU while the person only watches nine panes; against a bare page with plain CSS animations and nine bare terminals. */
export const watching = async (): Promise<{ dots: Comparison; repaints: Comparison }> => {
  const size = { width: 1920, height: 1080 };
  const ours = await openWorkbench(9, { size });
  const panes: { id: string }[] = (await ours.evaluate('evu.app.snapshot()')).panes;
  const { cols, rows } = await sizeOfPane(ours, panes[0]!.id);
  await ours.click('.term');
  await ours.evaluate(
    `for (const pane of document.querySelectorAll('.pane')) pane.querySelector('.dot').classList.add('pulse')`,
  );

  const folder = prepareFolder();
  writeTerminalPage(folder, page);
  const shells = await serveShells(cols, rows);
  const bare = await openBare(await serve(folder), folder);
  await bare.resize(size.width, size.height);
  await bare.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  await bare.evaluate(`Promise.all([...document.querySelectorAll('section')].map((place) =>
    openTerminal(place, ${cols}, ${rows}, ${shells.port}))).then((all) => (window.shells = all)[0].terminal.focus())`);
  const dots = await watch(ours, bare);

  writeFileSync(`${folder}/repaint.js`, repaint);
  const command = JSON.stringify(`clear; exec '${process.execPath}' ${folder}/repaint.js\r`);
  for (const { id } of panes) await ours.evaluate(`evu.pane.write('${id}', ${command})`);
  await bare.evaluate(`for (const shell of shells) shell.type(${command})`);
  const repaints = await watch(ours, bare);

  shells.end();
  await Promise.all([ours.discard(), bare.discard()]);
  return { dots, repaints };
};
