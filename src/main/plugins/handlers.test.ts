import { existsSync, readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { lazy } from '../common/lazy.ts';
import { pluginHandlers } from './handlers.ts';
import { startPlugins } from './plugins.ts';
import { aPluginStore, manifestOf } from './testing.ts';

test("a removed plug-in's program ends, and what it has stored stays", async () => {
  const { state, root, folder } = aPluginStore();
  const plugins = await startPlugins({
    state,
    identity: { userData: root, version: '1', locale: 'en' },
    broadcast: () => {},
    getWindow: () => null,
    bridges: null!,
  });
  onTestFinished(() => void plugins.stop());
  const handlers = pluginHandlers(
    state.pluginHost,
    lazy(async () => plugins),
  );
  const integrations = [{ id: 'run', name: 'Run', command: process.execPath, args: ['run.cjs'] }];
  const script = `const { writeFileSync } = require('fs');
    const folder = process.env.EVU_PLUGIN_DATA_DIR;
    writeFileSync(folder + '/notes', 'first');
    process.stdin.resume().on('end', () => (writeFileSync(folder + '/notes', 'last'), writeFileSync('${root}/ended', '')));`;
  const value = folder('source', { ...manifestOf({ contributes: { integrations } }), 'run.cjs': script });
  await handlers['plugins:import']({ origin: { kind: 'folder', value } });
  const notes = `${root}/plugin-data/a/run/notes`;
  await expect.poll(() => existsSync(notes), { timeout: 15_000 }).toBe(true);
  await handlers['plugins:remove']({ pluginId: 'a' });
  await expect.poll(() => existsSync(`${root}/ended`), { timeout: 15_000 }).toBe(true);
  expect(readFileSync(notes, 'utf8')).toBe('last');
});
