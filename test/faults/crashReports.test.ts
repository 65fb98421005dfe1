import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { type App, prepareFolder, startApp, until } from '../support/window.ts';

test("the page's errors reach the crash-report service once the person agrees", async () => {
  const received: string[] = [];
  const server = createServer((request, response) => {
    void text(request).then((body) => response.end(received.push(body).toString()));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const options = { folder: prepareFolder(), env: { EVU_SENTRY_DSN: `http://key@127.0.0.1:${port}/1` } };
  const fail = (app: App, message: string) =>
    app.evaluate(`void setTimeout(() => { throw new Error('password=hunter2 ${message}') })`);

  const before = await startApp(options);
  await fail(before, 'before');
  await before.evaluate(`evu.settings.set({ telemetryConsent: 'granted' })`);
  await before.stop();
  const app = await startApp(options);
  onTestFinished(() => app.stop('SIGKILL').then(() => {}));
  await until('a report', async () => {
    await fail(app, `at ${Date.now()}`); // the page may not know its settings yet
    return received.length;
  });
  expect(received[0]).toContain('"value":"password=[redacted] at ');
  expect(received.join()).not.toContain('before');
});
