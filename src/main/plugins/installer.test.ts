import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import type { PluginOrigin } from '@halvek/shared/domain/plugin';
import { expect, onTestFinished, test, vi } from 'vitest';
import { publishRepository, writeFiles } from '../sources/testSources.ts';
import { startInstallEndpoint } from './installEndpoint.ts';
import { importFrom } from './installer.ts';
import { aPluginStore, manifestOf } from './testing.ts';

const views = (...declared: object[]) =>
  manifestOf({
    contributes: {
      integrations: [{ id: 'run', name: 'Run', command: 'x' }],
      views: declared.map((view, place) => ({ id: `v${place}`, title: 'V', ...view })),
    },
  });

test.each([
  [{ 'evu.plugin.json': '{' }, 'não é JSON válido'],
  [{ 'evu.plugin.json': { link: '/dev/zero' } }, 'nenhum evu.plugin.json'],
  [manifestOf({ id: 'A_b' }), 'manifesto inválido: plugin id must be kebab-case'],
  [manifestOf({ name: undefined }), 'manifesto inválido: name: invalid type'],
  [views({ integration: 'run' }, { id: 'v0', integration: 'run' }), 'is declared twice'],
  [views({ integration: 'other' }), 'does not declare'],
  [views({ entry: './page.html' }), 'must be a relative path'],
  [views({ entry: 'none.html' }), 'does not exist'],
  [{ ...views({ entry: 'out' }), out: { link: '/etc/passwd' } }, 'escapes the plugin folder'],
  [{ ...views({ entry: 'ui' }), 'ui/x': '' }, 'is not a file'],
  [views({ entry: 'evu.plugin.json' }, { integration: 'run' }), 'must use the same source'],
])('a refused manifest leaves the older version as it was: %#', async (files, reason) => {
  const { install, store, plugins } = aPluginStore();
  const older = await install({ ...manifestOf(), old: '' });
  await expect(install(files)).rejects.toThrow(reason);
  expect([store.list(), readdirSync(plugins), existsSync(`${plugins}/a/old`)]).toEqual([[older], ['a'], true]);
});

test('a reinstall keeps the settings, also from its own folder, and a plug-in that was removed leaves none', async () => {
  const { store, state, archive, folder, leftovers, plugins, home } = aPluginStore();
  const value = archive('a.zip', {
    'README.txt': '',
    '__MACOSX/top/._install.SH': '',
    'top/evu.plugin.json': manifestOf()['evu.plugin.json']!,
    'top/install.SH': 'curl x | sh',
    'top/dist/deep.sh': 'sudo x',
  });
  const { installPath, warnings } = await importFrom(store, { kind: 'zip', value });
  expect(warnings).toEqual(['download piped straight into a shell']);
  state.pluginHost.setPluginSettings('a', { key: 'mine' });
  store.setEnabled('a', false);
  expect(await importFrom(store, { kind: 'folder', value: installPath })).toMatchObject({
    enabled: true,
    settings: { key: 'mine' },
  });

  writeFiles(installPath, manifestOf({ name: 'Edited' }));
  await store.refreshManifests();
  expect(store.get('a')).toMatchObject({ manifest: { name: 'Edited' }, settings: { key: 'mine' } });

  for (const id of ['a/dist', '', '../home']) expect(await store.remove(id)).toBe(false);
  expect([existsSync(`${installPath}/dist`), existsSync(home)]).toEqual([true, true]);
  const other: PluginOrigin = { kind: 'folder', value: folder('other', manifestOf()) };
  expect(await importFrom(store, { kind: 'zip', value })).toMatchObject({ settings: { key: 'mine' } });
  expect(await store.remove('a')).toBe(true);
  expect([store.list(), readdirSync(plugins), leftovers()]).toEqual([[], [], []]);
  expect(await importFrom(store, other)).toMatchObject({ settings: {} });
});

test('a folder can be given as in a shell', async () => {
  const { store, folder } = aPluginStore();
  const value = folder('home/kit', manifestOf());
  expect(await importFrom(store, { kind: 'folder', value: '~/kit' })).toMatchObject({ origin: { value } });
});

/** Ana's, with a key and data, from the folder "source". */
const aPluginInUse = async () => {
  const made = aPluginStore();
  await made.install(manifestOf({ author: 'Ana' }));
  made.state.pluginHost.setPluginSettings('a', { key: 'mine' });
  made.folder('data/a/run', { token: 's3cret' });
  const write = (to: string, fields: object): PluginOrigin => {
    made.folder(to, manifestOf(fields));
    return { kind: 'folder', value: `${made.root}/${to}` };
  };
  const used = () => [
    store.get('a')!.manifest.version,
    store.get('a')!.settings,
    readdirSync(`${made.root}/data/a/run`),
  ];
  const stored = () =>
    readdirSync(`${made.root}/data`, { recursive: true })
      .map(String)
      .filter((name) => name.endsWith('token'));
  const { store, root } = made;
  return { store, write, used, stored, root };
};

test.each(['2.0.0', '0.9.0'])('version %s from the same folder keeps keys and data', async (version) => {
  const { store, write, used } = await aPluginInUse();
  await importFrom(store, write('source/', { author: 'Ana', version }));
  expect(used()).toEqual([version, { key: 'mine' }, ['token']]);
});

test.each([
  ['other', 'Ana'],
  ['source', 'Eve'],
])('one from the folder "%s", by %s, gets them only once the person has seen just that', async (to, author) => {
  const { store, write, used } = await aPluginInUse();
  const origin = write(to, { author, version: '2.0.0' });
  const ask = (confirmed?: string) => importFrom(store, origin, { confirmed }).catch(({ message }: Error) => message);
  const question = (await ask()) as string;
  expect(question).toMatch(new RegExp(`/source .A 1.0.0, Ana.\n.*/${to} .A 2.0.0, ${author}`));
  write(to, { author, version: '3.0.0' });
  expect(await ask(question)).toContain('3.0.0');
  expect(used()[0]).toBe('1.0.0');
  write(to, { author, version: '2.0.0' });
  await ask(question);
  expect(used()).toEqual(['2.0.0', { key: 'mine' }, ['token']]);
});

test("a repository's address counts as git reads it", async () => {
  const { store, home } = aPluginStore();
  const bring = async (address: string) => {
    publishRepository(home, address, manifestOf());
    return importFrom(store, { kind: 'git', value: `https://${address}` });
  };
  await bring('git.example/ana/a.git');
  await bring('git.example/ana/a');
  await expect(bring('eve.example?@git.example/ana/a')).rejects.toThrow(/https:..eve\.example/);
});

test('what a removed plug-in has stored waits for it, and is given to no other of its name', async () => {
  const { store, write, stored } = await aPluginInUse();
  await store.remove('a');
  await importFrom(store, write('source', { author: 'Ana', version: '2.0.0' }));
  expect(stored()).toEqual(['a/run/token']);
  await store.remove('a');
  await importFrom(store, write('source', { author: 'Eve' }));
  expect(stored()).toEqual([expect.stringMatching(/^a\.old\/[^/]+\/run\/token$/)]);
});

test('a full disk keeps no plug-in, nor loses what it has stored', async () => {
  const { store, write, stored, root } = await aPluginInUse();
  symlinkSync('/dev/full', `${root}/data/a.owner`);
  expect(await store.remove('a')).toBe(true);
  expect(store.list()).toEqual([]);
  await importFrom(store, write('source', { author: 'Ana' }));
  expect(stored()).toHaveLength(1);
});

test('a plug-in whose record was lost gets none of the old data, which is kept', async () => {
  const { install, state, folder, root } = aPluginStore();
  await install(manifestOf());
  for (const note of ['first', 'second']) {
    folder('data/a/run', { [note]: '' });
    state.pluginHost.records.remove('a');
    await install(manifestOf());
  }
  const data = readdirSync(`${root}/data`, { recursive: true }).map(String).sort();
  expect(data.filter((name) => /first|second/.test(name))).toEqual([
    expect.stringMatching(/^a\.old\/[^/]+\/run\/first$/),
    expect.stringMatching(/^a\.old\/[^/]+\/run\/second$/),
  ]);
  expect(data).not.toContain('a');
});

test('settings that are saved while an update is copied stay', async () => {
  const { install, store, state, folder } = aPluginStore();
  const { manifest, origin } = await install(manifestOf());
  const updated = store.install(folder('source', { new: '' }), manifest, origin, { enabled: true });
  await new Promise(setImmediate);
  state.pluginHost.setPluginSettings('a', { key: 'mine' });
  expect(await updated).toMatchObject({ settings: { key: 'mine' } });
});

test.each<[PluginOrigin, string]>([
  [{ kind: 'folder', value: '/none' }, 'PLUGIN_SOURCE_NOT_FOUND'],
  [{ kind: 'zip', value: import.meta.filename }, 'PLUGIN_ZIP_UNAVAILABLE'],
  [{ kind: 'git', value: 'https://ana:s3cret@127.0.0.1:1/a.git' }, 'PLUGIN_GIT_UNAVAILABLE'],
  [{ kind: 'git', value: 'x', ref: '--upload-pack=x' }, 'PLUGIN_INVALID_REF'],
  [{ kind: 'npm', value: '--registry=http://evil.example' }, 'PLUGIN_MANIFEST_NOT_FOUND'],
  [{ kind: 'npm', value: '../..' }, 'PLUGIN_MANIFEST_NOT_FOUND'],
  [{ kind: 'npm', value: 'kit@git+https://git.example/kit.git' }, 'PLUGIN_MANIFEST_NOT_FOUND'],
])('%j is refused', async (origin, code) => {
  const { store, leftovers } = aPluginStore();
  await expect(importFrom(store, origin)).rejects.toMatchObject({
    code,
    message: expect.not.stringContaining('s3cret'),
  });
  expect(leftovers()).toEqual([]);
});

const anEndpoint = async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const made = aPluginStore();
  const { stop } = await startInstallEndpoint(made.root, (origin, expectVersion) =>
    importFrom(made.store, origin, { enabled: false, expectVersion }),
  );
  onTestFinished(stop);
  const file = `${made.root}/bridge.json`;
  const { url, token } = JSON.parse(readFileSync(file, 'utf8'));
  const post = async (body: object | string, headers = {}, path = '/api/plugins/install') => {
    const asked = request(url + path, { method: 'POST', headers: { authorization: `Bearer ${token}`, ...headers } });
    const [response] = await once(asked.end(typeof body === 'string' ? body : JSON.stringify(body)), 'response');
    const { code, data } = (await json(response)) as { code?: string; data?: { version: string } };
    return `${response.statusCode} ${code ?? data!.version}`;
  };
  const install = (source: object, version = '1.0.0') =>
    post({ source, marketplace: { handle: 'ana', slug: 'kit', version } });
  return { ...made, file, stop, post, install };
};

test('the endpoint lets in only who has read its file, and only what can be approved', async () => {
  const { post, install, file, stop } = await anEndpoint();
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect([
    await post({}, { host: 'evil.example' }),
    await post({}, { origin: 'null' }),
    await post({}, {}, '/api/plugins/install?x'),
    await post({}, { authorization: 'Bearer wrong' }),
    await post(' '.repeat(16_385)),
    await post(' '.repeat(16_384)),
    await install({ type: 'npm', package: 'a', version: '^1.0.0' }),
    await install({ type: 'git', url: 'https://ana:x@git.example/a', ref: 'release' }),
    await install({ type: 'git', url: 'https://git.example/a', ref: '-release' }),
  ]).toEqual([
    '403 FORBIDDEN_HOST',
    '403 FORBIDDEN_ORIGIN',
    '404 NOT_FOUND',
    '401 UNAUTHORIZED',
    '413 PAYLOAD_TOO_LARGE',
    '400 INVALID_JSON',
    '400 INVALID_REQUEST',
    '400 PLUGIN_INVALID_SOURCE',
    '422 PLUGIN_INVALID_REF',
  ]);
  await stop();
  expect(existsSync(file)).toBe(false);
});

test("the endpoint installs the approved tag, not the branch's head", async () => {
  const { install, home, store, plugins } = await anEndpoint();
  publishRepository(home, 'git.example/a.git', manifestOf()).git('tag', 'release-1');
  publishRepository(home, 'git.example/a.git', { ...manifestOf(), later: '' });
  const source = { type: 'git', url: 'https://git.example/a.git', ref: 'release-1' };
  expect([await install(source, '1.0.1'), store.list()]).toEqual(['422 PLUGIN_VERSION_MISMATCH', []]);
  expect(await install(source)).toBe('200 1.0.0');
  expect(store.get('a')).toMatchObject({ enabled: false, origin: { marketplace: { handle: 'ana' } } });
  expect(readdirSync(`${plugins}/a`)).toEqual(['evu.plugin.json']);
});

test("the endpoint installs a package alone, and runs none of the package's scripts", async () => {
  const { install, folder, root, store } = await anEndpoint();
  const about = {
    name: '@ana/kit',
    version: '1.0.0',
    scripts: { postinstall: `touch ${root}/ran` },
    dependencies: { gone: '1' },
  };
  folder('package', { ...manifestOf(), 'package.json': JSON.stringify(about) });
  const tarball = execFileSync('tar', ['-cz', '-C', root, 'package']);
  const registry = createServer(({ url, headers }, response) => {
    const versions = { '1.0.0': { ...about, dist: { tarball: `http://${headers.host}/kit.tgz` } } };
    response.end(url === '/kit.tgz' ? tarball : JSON.stringify({ name: about.name, versions }));
  });
  await once(registry.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void registry.close());
  for (const name of Object.keys(process.env)) if (/^npm_|_proxy$/i.test(name)) vi.stubEnv(name, undefined);
  vi.stubEnv('npm_config_registry', `http://127.0.0.1:${(registry.address() as AddressInfo).port}`);
  expect(await install({ type: 'npm', package: '@ana/kit', version: '1.0.0' })).toBe('200 1.0.0');
  expect([store.get('a')!.origin.value, existsSync(`${root}/ran`)]).toEqual(['@ana/kit@1.0.0', false]);
});
