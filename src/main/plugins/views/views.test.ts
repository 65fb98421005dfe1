/** In a real browser: what a plug-in's page can reach is not ours to decide. */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { withoutMenu } from '../../../../test/support/menu.ts';
import { openExternal } from '../../../runtime/openExternal.ts';
import { Runtime } from '../../../runtime/runtime.ts';
import type { View } from '../../../runtime/view.ts';
import { type Files, writeFiles } from '../../sources/testSources.ts';
import { startPlugins } from '../plugins.ts';
import { aPluginStore, manifestOf } from '../testing.ts';

vi.mock('../../../runtime/openExternal.ts', () => ({ openExternal: vi.fn<() => Promise<void>>(async () => {}) }));

const folder = mkdtempSync(path.join(tmpdir(), 'evu-views-'));
let runtime: Runtime;
beforeAll(async () => {
  const ui = writeFiles(`${folder}/ui`, { 'index.html': '<!doctype html><body>' });
  copyFileSync(`${import.meta.dirname}/../../../ui/public/icon.png`, `${ui}/icon.png`);
  vi.stubEnv('PATH', withoutMenu(`${folder}/bin`));
  runtime = await Runtime.start({ folder: `${folder}/browser`, ui, name: 'Test', headless: true });
});
afterAll(async () => {
  await runtime.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const aView = async (files: Files) => {
  const { state, root, install } = aPluginStore();
  const window = await runtime.openWindow({ bounds: { width: 800, height: 600 }, answer: () => {} });
  const added = vi.spyOn(window, 'addView');
  const plugins = await startPlugins({
    state,
    identity: { userData: root, version: '1', locale: 'en' },
    broadcast: () => {},
    getWindow: () => window,
    bridges: null!,
  });
  onTestFinished(() => plugins.stop().then(() => window.close()));
  const reconcile = () => state.pluginHost.reconcilePluginRuntime('a');
  const open = async (): Promise<View> => {
    await expect.poll(() => plugins.views.open('a', 'main')).toMatchObject({ available: true });
    plugins.views.setBounds('a', 'main', { x: 0, y: 0, width: 400, height: 300 }, true);
    const view: View = await added.mock.results.at(-1)!.value;
    await expect.poll(() => view.run('document.readyState + document.title').catch(String)).toBe('completePage');
    return view;
  };
  const add = () => install(files).then(reconcile);
  await add();
  return { ...plugins, window, add, reconcile, open };
};

const ENTRY = {
  ...manifestOf({ contributes: { views: [{ id: 'main', title: 'Main', entry: 'ui/my page.html' }] } }),
  'ui/my page.html': '<!doctype html><title>Page</title>Hello',
  'worker.js': '',
  '.env': 'KEY=1',
};

test('a hostile page reaches nothing but its own files, and stays where it is', async () => {
  const heard: string[] = [];
  const tcp = createServer((socket) => (heard.push('tcp'), socket.destroy())).listen(0, '127.0.0.1');
  const udp = createSocket('udp4', () => heard.push('udp')).bind(0, '127.0.0.1');
  await Promise.all([once(tcp, 'listening'), once(udp, 'listening')]);
  onTestFinished(() => void (tcp.close(), udp.close()));
  const out = `127.0.0.1:${(tcp.address() as AddressInfo).port}`;
  const { open, window } = await aView(ENTRY);
  const view = await open();
  // A script of the test counts as a click, which opens one window.
  await view.run(`void [open('https://docs.example/'), open('https://docs.example/?stolen')]`);

  const tries = await view.run(`(async () => {
    const outcome = (work) => Promise.try(work).then((result) => result?.status ?? 'allowed', () => 'refused');
    const add = (name, fields) => document.body.appendChild(Object.assign(document.createElement(name), fields));
    add('link', { rel: 'preconnect', href: 'http://${out}' });
    add('iframe', { src: 'http://${out}' });
    add('a', { href: 'http://${out}/file', download: 'file' }).click();
    open('http://${out}');
    location.href = 'http://${out}';
    await outcome(async () => {
      const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp.address().port}' }] });
      peer.createDataChannel('out');
      const candidate = new Promise((found) => Object.assign(peer, { onicecandidate: found, oniceconnectionstatechange: found }));
      await peer.setLocalDescription();
      await Promise.race([candidate, new Promise((none) => setTimeout(none, 1000))]);
    });
    return {
      own: await outcome(() => fetch('/worker.js')),
      hidden: await outcome(() => fetch('/.env')),
      climbing: await outcome(() => fetch('/ui%2f..%2f..%2f..%2fsource-1%2fworker.js')),
      posted: await outcome(() => fetch('/worker.js', { method: 'POST' })),
      outside: await outcome(() => fetch('http://${out}', { mode: 'no-cors' })),
      neighbour: await outcome(() => fetch('http://b.plugin.localhost/', { mode: 'no-cors' })),
      socket: await outcome(() => new Promise((onopen, onerror) => Object.assign(new WebSocket('ws://${out}'), { onopen, onerror }))),
      worker: await outcome(() => navigator.serviceWorker.register('/worker.js')),
      clipboard: (await navigator.permissions.query({ name: 'clipboard-read' })).state,
      known: [isSecureContext, typeof evu, document.cookie, location.href],
    };
  })()`);
  expect(tries).toEqual({
    own: 200,
    hidden: 404,
    climbing: 404,
    posted: 405,
    outside: 'refused',
    neighbour: 'refused',
    socket: 'refused',
    worker: 'refused',
    clipboard: 'denied',
    known: [true, 'undefined', '', 'http://a.plugin.localhost/ui/my%20page.html'],
  });
  expect(vi.mocked(openExternal).mock.calls).toEqual([['https://docs.example/']]);

  const pane = await window.addView({ profile: 'pane' });
  await expect(pane.load('http://a.plugin.localhost/worker.js')).rejects.toThrow('ERR_HTTP_RESPONSE_CODE_FAILURE');
  expect([heard, await view.run('document.title')]).toEqual([[], 'Page']);
});

test('a reload revives a view that hangs in an endless loop', async () => {
  const { open, views } = await aView(ENTRY);
  const view = await open();
  view.run('for (;;);').catch(() => {});
  views.reload('a', 'main');
  await once(view, 'loaded');
  expect(await view.run('document.title')).toBe('Page');
});

test('a view comes back after an alert, a crash and a reload of the window; its data ends with the plug-in', async () => {
  const { open, window, store, reconcile, add } = await aView(ENTRY);
  let view = await open();
  const kept = () => view.run(`caches.keys().then((names) => [localStorage.note, ...names].join())`);
  await view.run(`alert('Hi'); localStorage.note = 'mine'; caches.open('cache').then(() => {})`);

  (await view.debug()).send('Page.crash').catch(() => {}); // it cannot answer
  await once(view, 'crashed');
  view = await open();
  await view.run(`localStorage.note = 'mine'`); // the crash may have come before the write
  await Promise.all([once(view, 'closed'), once(window, 'loaded'), window.reload()]);
  view = await open();
  store.setEnabled('a', false);
  await reconcile();
  expect(view.closed).toBe(true);
  await add();
  view = await open();
  expect(await kept()).toBe('mine,cache');

  await store.remove('a');
  await Promise.all([reconcile(), add()]);
  view = await open();
  expect(await kept()).toBe('');
});

test('an open page is that of the version that was imported last', async () => {
  const files = { ...ENTRY };
  const { open, add } = await aView(files);
  const view = await open();
  files['ui/my page.html'] = '<!doctype html><title>Page</title>New';
  await add();
  await expect.poll(() => view.run('document.body.innerText').catch(String)).toBe('New');
});

test("a sidecar's page gets its answers but never the token, and follows a restart", async () => {
  const integrations = [{ id: 'run', name: 'Run', command: process.execPath, args: ['run.cjs'] }];
  const { open, sidecars } = await aView({
    ...manifestOf({
      contributes: { integrations, views: [{ id: 'main', title: 'Main', integration: 'run', path: '/old' }] },
    }),
    'run.cjs': `process.stdin.on('end', process.exit).once('data', (line) => {
      const { viewToken } = JSON.parse(line).host;
      const server = require('http').createServer(({ url, headers }, response) => {
        if (headers.authorization !== 'Bearer ' + viewToken) return response.writeHead(401).end();
        if (url === '/old') return response.writeHead(302, { location: 'http://' + headers.host + '/new?x=1#y' }).end();
        if (url === '/die') return response.destroy();
        response.writeHead(200, { 'content-type': 'text/html', 'x-leak': viewToken, 'x-fine': 'yes', 'set-cookie': 'a=b', 'clear-site-data': '"cookies"' });
        response.end('<title>Page</title><p>' + process.pid + ' ' + headers.cookie);
      });
      server.listen(0, '127.0.0.1', () => console.log(JSON.stringify({ type: 'ready', http: server.address() })));
    });`,
  });
  const view = await open();
  const shown = () => view.run('document.body.innerText').catch(String);
  expect([await view.run('location.href'), await shown()]).toEqual([
    'http://a.plugin.localhost/new?x=1#y',
    `${sidecars.statuses()[0]!.pid} undefined`,
  ]);
  const asked = await view.run(`Promise.all([fetch('/', { method: 'POST', body: 'x' }), fetch('/die')])
    .then(([{ headers }, { status }]) => [headers.get('x-fine'), headers.get('x-leak'), document.cookie, status])`);
  expect(asked).toEqual(['yes', null, '', 502]);

  const { pid } = await sidecars.restart('a', 'run');
  await expect.poll(shown).toBe(`${pid} undefined`);
});
