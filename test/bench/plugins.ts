import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { startPlugins } from '../../src/main/plugins/plugins.ts';
import { SidecarProcess } from '../../src/main/plugins/sidecars/process.ts';
import { testState } from '../../src/main/state/testing.ts';
import { Runtime } from '../../src/runtime/runtime.ts';
import type { View } from '../../src/runtime/view.ts';
import { until } from '../support/window.ts';
import { compare, type Comparison } from './compare.ts';

const SERVER = `process.stdin.resume().on('end', process.exit);
  const server = require('http').createServer((_, response) => response.end('small'));
  server.listen(0, '127.0.0.1', () => console.log(JSON.stringify({ type: 'ready', http: server.address() })));`;

const perRequest = (view: View): Promise<number> =>
  view.run(`(async () => {
    const start = performance.now();
    for (let n = 0; n < 100; n++) await (await fetch('/')).text();
    return (performance.now() - start) / 100;
  })()`);

/** Through our proxy, against a plain view that asks the same sidecar itself. */
const viewRequest = async (): Promise<Comparison> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const ui = `${folder}/ui`;
  mkdirSync(ui);
  copyFileSync(`${import.meta.dirname}/../../src/ui/public/icon.png`, `${ui}/icon.png`);
  writeFileSync(`${ui}/index.html`, '<!doctype html><body>');
  const contributes = {
    integrations: [{ id: 'run', name: 'Run', command: process.execPath, args: ['-e', SERVER] }],
    views: [{ id: 'main', title: 'Main', integration: 'run' }],
  };
  writeFileSync(`${ui}/evu.plugin.json`, JSON.stringify({ id: 'a', name: 'A', version: '1.0.0', contributes }));

  const runtime = await Runtime.start({ folder: `${folder}/browser`, ui, name: 'Bench', headless: true });
  const window = await runtime.openWindow({ bounds: { width: 800, height: 600 }, answer: () => {} });
  const plain = await window.addView({ profile: 'plain' });
  let sealed!: View;
  const addView = window.addView.bind(window);
  window.addView = async (options) => (sealed = await addView(options));
  const { install, views, sidecars, stop } = await startPlugins({
    state: testState().state,
    identity: { userData: folder, version: '1', locale: 'en' },
    broadcast: () => {},
    getWindow: () => window,
    bridges: null!,
  });
  await install({ kind: 'folder', value: ui });
  await until('the view', async () => (await views.open('a', 'main')).available);
  await until('its page', () => sealed.url.startsWith('http'));
  await plain.load(`http://127.0.0.1:${sidecars.endpointOf('a', 'run')!.port}/`);

  const result = await compare(
    () => perRequest(sealed),
    () => perRequest(plain),
  );
  await Promise.all([stop(), runtime.close()]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return result;
};

/** Our own processor time for one line of so many megabytes. */
const readLine = async (megabytes: number): Promise<number> => {
  const args = ['-c', `${megabytes}000000`, '/dev/zero'];
  const { ended } = await SidecarProcess.start('head', args, '/', process.env, { output: () => {}, warning: () => {} });
  const before = process.cpuUsage();
  await ended;
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
};

export const plugins = async () => ({
  view: await viewRequest(),
  line: await compare(
    () => readLine(40),
    () => readLine(4),
    20,
    30,
  ),
});
