import { readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { serve } from './bareBrowser.ts';

const ui = path.join(import.meta.dirname, '../../dist/ui');

/** Serves the UI as it is built, and answers these channels at once. Without "app:snapshot" it shows nothing. */
export const serveUiAlone = async (replies: Record<string, unknown>) => {
  const post = `const load = fetch;
  fetch = (url, ...options) => load(String(url).endsWith('.ui.localhost/') ? '/messages' : url, ...options);
  postToMain = (text) => {
    const question = text.slice(1);
    if (${JSON.stringify(Object.keys(replies))}.includes(JSON.parse(question).channel)) {
      void fetch('/ask', { method: 'POST', body: question });
    }
  };`;
  const html = readFileSync(path.join(ui, 'index.html'), 'utf8').replace('<head>', `<head><script>${post}</script>`);
  const page = Promise.withResolvers<ServerResponse>();
  let messages = page.promise;
  const write = (message: object) => void messages.then((stream) => stream.write(`${JSON.stringify(message)}\n`));
  const address = await serve(ui, (request, response) => {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html').end(html);
    } else if (request.url === '/messages') {
      response.flushHeaders();
      page.resolve(response);
      messages = Promise.resolve(response);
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
