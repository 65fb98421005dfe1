import { existsSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { lazy } from '../common/lazy.ts';
import { pluginHandlers } from './handlers.ts';
import { startPlugins } from './plugins.ts';
import { aPluginStore, manifestOf } from './testing.ts';

test('a removed plug-in leaves nothing, though its program saves once more as it ends', async () => {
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
  const script = `const { mkdirSync, writeFileSync } = require('fs');
    const folder = process.env.EVU_PLUGIN_DATA_DIR;
    const save = (name) => (mkdirSync(folder, { recursive: true }), writeFileSync(folder + name, 's3cret'));
    save('/token');
    process.stdin.resume().on('end', () => (save('/token'), writeFileSync('${root}/ended', '')));`;
  const value = folder('source', { ...manifestOf({ contributes: { integrations } }), 'run.cjs': script });
  await handlers['plugins:import']({ origin: { kind: 'folder', value } });
  const data = `${root}/plugin-data/a`;
  await expect.poll(() => existsSync(`${data}/run/token`), { timeout: 15_000 }).toBe(true);
  await handlers['plugins:remove']({ pluginId: 'a' });
  await expect.poll(() => existsSync(`${root}/ended`), { timeout: 15_000 }).toBe(true);
  await expect.poll(() => existsSync(data), { timeout: 15_000 }).toBe(false);
});
