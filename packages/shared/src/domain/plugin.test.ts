import { expect, test } from 'vitest';
import { InstalledPlugin, PluginManifest, pluginEventMatches } from './plugin.ts';

const manifest = { id: 'my-plugin', name: 'Mine', version: '1.2.3', contributes: {} };
const view = { id: 'main', title: 'Main', entry: 'index.html' };
const setting = { key: 'apiKey', label: 'Key', type: 'secret' };
const views = (...list: object[]) => ({ contributes: { views: list } });
const settings = (...list: object[]) => ({ contributes: { settings: list } });

test.each([
  [{}],
  [{ id: 'a1-b2' }],
  [{ id: '42' }],
  [{ version: '01.2.3' }],
  [{ version: '1.2.3-beta.1' }],
  [{ version: '1.2.3+build.5' }],
  [settings(setting, { ...setting, key: 'api_key' })],
  [views(view, { id: 'live', title: '🧭'.repeat(20), integration: 'bot', path: '/live' })],
])('accepts a manifest with %j', (change) => {
  expect(PluginManifest.parse({ ...manifest, ...change })).toEqual({ ...manifest, ...change });
});

test.each([
  [{ id: 'My-plugin' }, 'plugin id must be kebab-case'],
  [{ id: 'my--plugin' }, 'plugin id must be kebab-case'],
  [{ id: '-my' }, 'plugin id must be kebab-case'],
  [{ id: 'my_plugin' }, 'plugin id must be kebab-case'],
  [{ id: '../other' }, 'plugin id must be kebab-case'],
  [{ version: 'v1.2.3' }, 'plugin version must be semver'],
  [{ version: '1.2' }, 'plugin version must be semver'],
  [{ version: '1.2.3-' }, 'plugin version must be semver'],
  [settings({ ...setting, key: '1key' }), 'setting key must be an identifier'],
  [settings({ ...setting, key: 'api-key' }), 'setting key must be an identifier'],
  [views({ ...view, integration: 'bot' }), 'a view needs exactly one of integration / entry'],
  [views({ id: 'main', title: 'Main' }), 'a view needs exactly one of integration / entry'],
  [views({ id: 'main', title: 'Main', integration: 'bot', path: 'live' }), 'view path must start with "/"'],
  [views(view, view, view, view, view, view), 'at most 5 views per plugin'],
  [views({ ...view, title: 'x'.repeat(39) + '🧭' }), 'Too big: expected at most 40 characters'],
  [{ contributes: undefined }, 'Invalid input: expected object, received undefined'],
])('refuses a manifest with %j', (change, message) => {
  expect(PluginManifest.safeParse({ ...manifest, ...change }).error?.issues[0]?.message).toBe(message);
});

test('a plug-in stored before it had settings loads with none', () => {
  const stored = {
    pluginId: 'my-plugin',
    manifest,
    installPath: '/plugins/my-plugin',
    origin: { kind: 'npm', value: 'my-plugin@1.2.3' },
    enabled: true,
    installedAt: '2026-01-01T00:00:00.000Z',
    warnings: [],
  };
  expect(InstalledPlugin.parse(stored)).toEqual({ ...stored, settings: {} });
});

test.each([
  [undefined, 'board.card_moved', true],
  [[], 'board.card_moved', true],
  [['board.*'], 'board.card_moved', true],
  [['board.*'], 'board', false],
  [['board.*'], 'boards.x', false],
  [['board.card_moved'], 'board.card_moved', true],
  [['board.card_moved'], 'board.card_moved_back', false],
  [['*'], 'board.card_moved', false],
  [['*'], '*', true],
  [['pane.*', 'board.snapshot'], 'board.snapshot', true],
])('the filters %j and the event %s: %s', (filters, type, matches) => {
  expect(pluginEventMatches(filters, type)).toBe(matches);
});
