/** The web companion: an empty page in a real browser of its own, which a test has `fetch`, listen and show pictures. */
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Connection } from '../../src/runtime/connection.ts';
import { findBrowser } from '../../src/runtime/findBrowser.ts';

const PAGE = `<!doctype html><script>
  const address = (path) => bridge + path + (path.includes('?') ? '&' : '?') + 'token=' + token;
  const api = async (method, path, body) => {
    const headers = { authorization: 'Bearer ' + token, 'content-type': 'application/json' };
    const reply = await (await fetch(bridge + path, { method, headers, body: JSON.stringify(body) })).json();
    if (!reply.ok) throw new Error(reply.code + ': ' + reply.message);
    return reply.data;
  };
  const heard = [];
  const follow = (...names) => {
    const source = new EventSource(address('/api/events'));
    for (const name of names) source.addEventListener(name, ({ data }) => heard.push({ name, ...JSON.parse(data) }));
  };
  const show = (path) => document.body.appendChild(Object.assign(new Image(), { src: address(path) }));
</script><body>`;

/** For a bridge that a test starts at a known place: a port that no system gives to one who asks for any. */
export const freePort = async (): Promise<number> => {
  const port = randomInt(20_000, 32_000);
  const server = createServer().listen(port, '127.0.0.1');
  try {
    await once(server, 'listening');
  } catch {
    return freePort(); // it is in use
  }
  await once(server.close(), 'close');
  return port;
};

export const openCompanion = async () => {
  /** Every address that the companion's own server was asked for, with where the asker came from. */
  const asked: string[] = [];
  const server = createServer(({ url, headers }, response) => {
    asked.push(`${url} ${headers.referer}`);
    response.setHeader('Content-Type', 'text/html; charset=utf-8').end(PAGE);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const folder = await mkdtemp(path.join(tmpdir(), 'evu-companion-'));
  const switches = [`--user-data-dir=${folder}`, '--headless', '--no-sandbox', '--no-startup-window'];
  const connection = new Connection(findBrowser()!, switches, { PATH: process.env.PATH, HOME: folder });

  return {
    origin: `http://127.0.0.1:${port}`,
    /** The same page at an origin that the bridge has not been told of. */
    otherOrigin: `http://localhost:${port}`,
    asked,
    openTab: async (url: string, globals?: { bridge: string; token: string }) => {
      const { targetId } = await connection.browser.send('Target.createTarget', { url: 'about:blank' });
      const page = await connection.attach(targetId);
      await page.send('Page.enable');
      await Promise.all([once(page, 'Page.loadEventFired'), page.send('Page.navigate', { url })]);
      if (globals) await page.evaluate(`void Object.assign(globalThis, ${JSON.stringify(globals)})`);
      return page;
    },
    close: async () => {
      connection.browser.send('Browser.close').catch(() => {}); // it goes before it answers
      await connection.ended;
      server.close().closeAllConnections();
      await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
};
