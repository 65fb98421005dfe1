/** The emulator alone, with a shell behind a WebSocket: as every terminal in a web page has it. */
import { once } from 'node:events';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { spawn } from '@lydell/node-pty';
import { WebSocketServer } from 'ws';

const modules = path.join(import.meta.dirname, '../../node_modules');
const counts = path.join(import.meta.dirname, '../../packages/shared/src/terminalCounts.ts');

/** Writes a page in which `await openTerminal(element, cols, rows, port)` gives `{ terminal, type }`, set up as ours is. */
export const writeTerminalPage = (folder: string, body: string): void => {
  cpSync(`${modules}/@xterm/xterm/lib/xterm.js`, `${folder}/xterm.js`);
  cpSync(`${modules}/@xterm/xterm/css/xterm.css`, `${folder}/xterm.css`);
  cpSync(`${modules}/@fontsource/geist-mono/files/geist-mono-latin-400-normal.woff2`, `${folder}/mono.woff2`);
  writeFileSync(`${folder}/counts.js`, stripTypeScriptTypes(readFileSync(counts, 'utf8')));
  writeFileSync(
    `${folder}/index.html`,
    `<!doctype html><link rel="stylesheet" href="xterm.css"><script src="xterm.js"></script>
    <style>@font-face { font-family: 'Geist Mono'; src: url(mono.woff2) } body { margin: 0; background: #000 }</style>
    <script>async function openTerminal(element, cols, rows, port) {
      await document.fonts.load("11.5px 'Geist Mono'");
      const terminal = new Terminal({
        cols, rows, fontFamily: "'Geist Mono'", fontSize: 11.5, lineHeight: 1.35, scrollback: 5000,
        cursorStyle: 'bar', cursorBlink: true, cursorInactiveStyle: 'none',
      });
      (await import('./counts.js')).limitCounts(terminal); // else a flood of nonsense stops this page for an hour
      terminal.open(element);
      const socket = new WebSocket('ws://127.0.0.1:' + port);
      let untold = 0;
      socket.onmessage = ({ data }) => {
        const taken = (untold += data.length);
        if (taken < 128_000) return terminal.write(data);
        untold = 0;
        terminal.write(data, () => socket.send(JSON.stringify({ taken })));
      };
      await new Promise((open) => (socket.onopen = open));
      return { terminal, type: (typed) => socket.send(JSON.stringify({ typed })) };
    }</script>
    <div id="root">${body}</div>`,
  );
};

/** A shell for each connection. It waits while the page has 2 MB to work off. */
export const serveShells = async (cols: number, rows: number) => {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  const shells: ReturnType<typeof spawn>[] = [];
  server.on('connection', (socket) => {
    const shell = spawn('/bin/sh', [], { cols, rows });
    shells.push(shell);
    let underway = 0;
    shell.onData((text) => {
      socket.send(text);
      if ((underway += text.length) > 2_000_000) shell.pause();
    });
    socket.on('message', (message: Buffer) => {
      const { typed = '', taken = 0 } = JSON.parse(message.toString());
      if (typed) shell.write(typed);
      if ((underway -= taken) < 500_000) shell.resume();
    });
  });
  await once(server, 'listening');
  return { port: (server.address() as AddressInfo).port, end: () => shells.forEach((shell) => shell.kill()) };
};
