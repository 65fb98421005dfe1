/** The installed browser alone, with a page from an ordinary file server. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { App, portFile, prepareFolder } from '../support/window.ts';

const types: Record<string, string> = {
  '.css': 'text/css',
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

/** Serves the files of a folder; `answer` may take a request first. Gives back its address. */
export const serve = async (
  folder: string,
  answer: (request: IncomingMessage, response: ServerResponse) => unknown = () => undefined,
): Promise<string> => {
  const server = createServer((request, response) => {
    if (answer(request, response)) return;
    try {
      const file = path.join(folder, request.url === '/' ? 'index.html' : request.url!);
      const content = readFileSync(file);
      response.setHeader('Content-Type', types[path.extname(file)] ?? 'text/plain').end(content);
    } catch {
      response.writeHead(404).end();
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  server.unref();
  return `http://localhost:${(server.address() as AddressInfo).port}/`;
};

/** As the app starts it, but for what only the app needs. `through` comes before the browser on the command line. */
export const openBare = async (address: string, folder = prepareFolder(), through: string[] = []): Promise<App> => {
  rmSync(portFile(folder), { force: true });
  const [file, ...args] = [
    ...through,
    path.join(folder, 'browser.sh'),
    `--user-data-dir=${path.dirname(portFile(folder))}`,
    '--headless',
    '--window-size=1560,980',
    '--no-first-run',
    '--disable-component-update',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    `--app=${address}`,
  ];
  const app = new App(folder, spawn(file!, args, { stdio: ['ignore', 'pipe', 'pipe'] }), address);
  await app.connect();
  return app;
};
