import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { App } from '../support/window.ts';
import { openBare, serve } from './bareBrowser.ts';
import { serveShells, writeTerminalPage } from './bareTerminals.ts';
import { compare, type Comparison } from './compare.ts';
import { openWorkbench, sizeOfPane } from './workbench.ts';

const BYTES = 50_000_000;

/** What builds and tests print: lines of many lengths, some in colour. */
const output = (): string => {
  const lines: string[] = [];
  for (let bytes = 0, number = 0; bytes < BYTES; number++) {
    const name = `src/main/${'panes/terminal/'.repeat(number % 5)}file${number}.ts`;
    const line =
      number % 4 ? `${number}  ${name}  ${(number * 7) % 1000} ms` : `\x1b[32m✓\x1b[0m \x1b[1m${name}\x1b[0m`;
    lines.push(line);
    bytes += Buffer.byteLength(line) + 2;
  }
  return lines.join('\r\n');
};

/** Milliseconds until the frame in which the terminal shows \`end\`, from when \`print\` is called. */
const timed = (app: App, print: string, end: string): Promise<number> =>
  app.evaluate(`(async () => {
    const start = performance.now();
    void (${print})();
    for (;;) {
      const now = await new Promise(requestAnimationFrame);
      if (document.querySelector('.xterm-rows')?.textContent.includes('${end}')) return now - start;
    }
  })()`);

/** 50 MB of a program's output until they are painted; against the same terminal in a bare page, fed by a WebSocket. */
export const terminal = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  writeTerminalPage(folder, '<div></div>');
  writeFileSync(`${folder}/output`, output());

  const ours = await openWorkbench(1);
  const { panes } = await ours.evaluate('evu.app.snapshot()');
  const pane = panes[0].id;
  const { cols, rows } = await sizeOfPane(ours, pane);
  const shells = await serveShells(cols, rows);
  const bare = await openBare(await serve(folder));
  await bare.evaluate(`openTerminal(document.querySelector('#root div'), ${cols}, ${rows}, ${shells.port})
    .then((shell) => void (window.shell = shell))`);
  let round = 0;
  const print = (app: App, type: (command: string) => string) => () =>
    timed(app, `() => ${type(`'cat ${folder}/output; echo; echo end$((${++round}))!\\r'`)}`, `end${round}!`);
  const result = await compare(
    print(ours, (command) => `evu.pane.write('${pane}', ${command})`),
    print(bare, (command) => `shell.type(${command})`),
    4,
    8,
  );
  shells.end();
  await Promise.all([ours.discard(), bare.discard()]);
  rmSync(folder, { recursive: true });
  const speed = (milliseconds: number) => BYTES / 1000 / milliseconds;
  return { ...result, ours: speed(result.ours), bare: speed(result.bare) };
};
