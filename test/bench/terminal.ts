import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { type App, until } from '../support/window.ts';
import { openBare, serve } from './bareBrowser.ts';
import { compare, type Comparison } from './compare.ts';
import { openWorkbench } from './workbench.ts';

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

const page = `<!doctype html><link rel="stylesheet" href="xterm.css">
<style>@font-face { font-family: 'Geist Mono'; src: url(mono.woff2) } body { margin: 0; background: #000 }</style>
<div id="root"><div></div></div><script src="xterm.js"></script>`;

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

/** 50 MB of a program's output until they are painted; against the same terminal in a bare page that has them already. */
export const terminal = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const modules = path.join(import.meta.dirname, '../../node_modules');
  cpSync(`${modules}/@xterm/xterm/lib/xterm.js`, `${folder}/xterm.js`);
  cpSync(`${modules}/@xterm/xterm/css/xterm.css`, `${folder}/xterm.css`);
  cpSync(`${modules}/@fontsource/geist-mono/files/geist-mono-latin-400-normal.woff2`, `${folder}/mono.woff2`);
  writeFileSync(`${folder}/index.html`, page);
  writeFileSync(`${folder}/output`, output());

  const ours = await openWorkbench(1);
  const { panes } = await ours.evaluate('evu.app.snapshot()');
  const pane = panes[0].id;
  await ours.evaluate(`evu.pane.write('${pane}', 'stty size\\r')`);
  const size = (await until('the size', async () =>
    /(\d+) (\d+)\r/.exec((await ours.evaluate(`evu.pane.scrollback('${pane}')`)).data),
  ))!;

  const bare = await openBare(await serve(folder));
  await bare.evaluate(`(async () => {
    await document.fonts.load("11.5px 'Geist Mono'");
    globalThis.output = await (await fetch('output')).text();
    globalThis.terminal = new Terminal({
      rows: ${size[1]}, cols: ${size[2]}, fontFamily: "'Geist Mono'", fontSize: 11.5, lineHeight: 1.35, scrollback: 5000,
    });
    terminal.open(document.querySelector('#root div'));
  })()`);
  /** The terminal refuses more than 50 MB at once, and is fastest when it always has some. */
  const feed = `async () => {
    const piece = 100_000;
    for (let at = 0; at < output.length; at += 10 * piece) {
      await new Promise((taken) => {
        for (let next = at; next < at + 10 * piece; next += piece) {
          terminal.write(output.slice(next, next + piece), next === at + 5 * piece || next + piece >= output.length ? taken : undefined);
        }
      });
    }
    terminal.write(END);
  }`;
  let round = 0;
  const result = await compare(
    () => {
      const end = `end${++round}!`;
      const command = `cat ${folder}/output; echo; echo end$((${round}))!\\r`;
      return timed(ours, `() => evu.pane.write('${pane}', '${command}')`, end);
    },
    () => {
      const end = `end${++round}!`;
      return timed(bare, feed.replace('END', `'\\r\\n${end}\\r\\n'`), end);
    },
    4,
    8,
  );
  await Promise.all([ours.discard(), bare.discard()]);
  rmSync(folder, { recursive: true });
  const speed = (milliseconds: number) => BYTES / 1000 / milliseconds;
  return { ...result, ours: speed(result.ours), bare: speed(result.bare) };
};
