import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { serve } from './bareBrowser.ts';

const ui = path.join(import.meta.dirname, '../../dist/ui');

/** Serves the UI as it is built, and answers these channels at once. Without "app:snapshot" it shows nothing. */
export const serveUiAlone = async (replies: Record<string, unknown>) => {
  const sockets = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(sockets, 'listening');
  const { port } = sockets.address() as AddressInfo;
  const post = `WebSocket = class extends WebSocket { constructor() { super('ws://127.0.0.1:${port}'); } };
  postToMain = (text) => {
    const question = text.slice(1);
    if (${JSON.stringify(Object.keys(replies))}.includes(JSON.parse(question).channel)) {
      void fetch('/ask', { method: 'POST', body: question });
    }
  };`;
  const html = readFileSync(path.join(ui, 'index.html'), 'utf8').replace('<head>', `<head><script>${post}</script>`);
  const page = Promise.withResolvers<WebSocket>();
  let messages = page.promise;
  sockets.on('connection', (socket) => {
    page.resolve(socket);
    messages = Promise.resolve(socket);
  });
  const write = (message: object) => void messages.then((socket) => socket.send(JSON.stringify(message)));
  const address = await serve(ui, (request, response) => {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html').end(html);
    } else if (request.url === '/ask') {
      void text(request).then((question) => {
        response.end();
        const { id, channel } = JSON.parse(question);
        write({ id, result: { ok: true, data: replies[channel] } });
      });
    } else return false;
    return true;
  });
  return { address, push: (channel: string, payload: unknown) => write({ channel, payload }) };
};
