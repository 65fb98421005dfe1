import { readFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import path from 'node:path';
import { serve } from './bareBrowser.ts';

const ui = path.join(import.meta.dirname, '../../dist/ui');

/** Hands the page's first question to the server, which answers it at once. */
const post = `postToMain = (text) => {
  if (text.includes('"app:snapshot"')) void fetch('/ask', { method: 'POST', body: text.slice(1) });
};`;

/** Serves the UI as it is built, and the one answer without which it shows nothing. */
export const serveUiAlone = (snapshot: unknown): Promise<string> => {
  const html = readFileSync(path.join(ui, 'index.html'), 'utf8').replace('<head>', `<head><script>${post}</script>`);
  const page = Promise.withResolvers<ServerResponse>();
  let messages = page.promise;
  return serve(ui, (request, response) => {
    if (request.url === '/') {
      response.setHeader('Content-Type', 'text/html').end(html);
    } else if (request.url!.startsWith('/messages/')) {
      response.flushHeaders();
      page.resolve(response);
      messages = Promise.resolve(response);
    } else if (request.url === '/ask') {
      request.setEncoding('utf8').on('data', (question: string) => {
        response.end();
        const reply = { id: JSON.parse(question).id, result: { ok: true, data: snapshot } };
        void messages.then((stream) => stream.write(`${JSON.stringify(reply)}\n`));
      });
    } else return false;
    return true;
  });
};
