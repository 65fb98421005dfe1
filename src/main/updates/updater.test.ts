import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { UpdateInstall } from '@halvek/shared/domain/appUpdate';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { chooseFile, type FeedUpdate, findUpdate } from './feed.ts';
import { detectInstallMethod } from './installMethod.ts';
import { replaceApp } from './replaceApp.ts';
import { AppUpdaterService, type AppUpdaterOptions, classifyUpdateError } from './updater.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'evu-updates-'));
  vi.stubEnv('XDG_CACHE_HOME', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

const setUp = (change: Partial<AppUpdaterOptions> = {}) => {
  const events: string[] = [];
  const states: UpdateInstall[] = [];
  const updater = new AppUpdaterService({
    installedAs: { method: 'appimage', supported: true },
    findUpdate: async () => null,
    replaceApp: (file, restart) => events.push(`replace ${file} ${restart}`),
    prepareForInstall: async () => void events.push('shutdown'),
    exit: (restart) => events.push(restart ? 'start anew' : 'exit'),
    packageInstaller: null,
    onPackageInstalled: (executable) => events.push(`start ${executable}`),
    onChanged: (install) => states.push(install),
    log: (line) => events.push(line),
    ...change,
  });
  const phase = (expected: string) => expect.poll(() => updater.getInstall().phase, { interval: 5 }).toBe(expected);
  const downloaded = async () => {
    updater.download();
    await phase('downloaded');
  };
  return { updater, events, states, phase, downloaded };
};
const update: FeedUpdate = { version: '2.0.0', sha512: '', download: async () => 'file' };
const offered = { findUpdate: async () => update };

test('an AppImage is downloaded, checked, put into its place and started', async () => {
  const mark = path.join(folder, 'mark');
  const image = `#!/bin/sh\necho "new $*" > ${mark}\n`;
  const sha512 = createHash('sha512').update(image).digest('base64');
  const files: Record<string, string> = {
    '/feed/latest-linux.yml': `version: 2.0.0\nfiles:\n  - url: app.deb\n    sha512: x\n  - url: app.AppImage\n    sha512: ${sha512}\n`,
    '/feed/app.AppImage': image,
  };
  const server = createServer((request, response) => {
    const body = files[request.url!];
    if (body === 'breaks off') {
      response.writeHead(200, { 'Content-Length': 1000 });
      return response.write(body, () => setTimeout(() => response.destroy(), 50));
    }
    response.writeHead(body ? 200 : 404).end(body);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed/`;
  const config = { provider: 'generic', url, updaterCacheDirName: 'cache' } as const;
  const feed = { config, httpsOnly: false, currentVersion: '1.0.0', method: 'appimage' } as const;
  const installed = path.join(folder, 'Evu.AppImage');
  writeFileSync(installed, 'old');
  vi.stubEnv('APPIMAGE', installed);

  const { updater, events, downloaded } = setUp({
    findUpdate: () => findUpdate(feed),
    replaceApp: (file, restart) => replaceApp('appimage', file, restart),
  });
  await downloaded();
  expect(updater.getInstall()).toEqual({
    phase: 'downloaded',
    method: 'appimage',
    supported: true,
    downloadedVersion: '2.0.0',
  });
  expect([updater.install(), updater.install()]).toEqual([{ accepted: true }, { accepted: false }]);
  await expect.poll(() => events).toEqual(['shutdown', 'exit']);
  expect(readFileSync(installed, 'utf8')).toBe(image);
  await expect.poll(() => existsSync(mark) && readFileSync(mark, 'utf8')).toContain('new');

  expect(await findUpdate({ ...feed, currentVersion: '2.0.0' })).toBeNull();
  expect(await findUpdate({ ...feed, method: 'rpm' })).toBeNull();
  await expect(findUpdate({ ...feed, httpsOnly: true })).rejects.toThrow('only by https');

  const second = setUp({ findUpdate: () => findUpdate(feed) });
  for (const [body, errorCode] of [
    ['something else', 'update/checksum'],
    ['breaks off', 'update/download-failed'],
  ] as const) {
    files['/feed/app.AppImage'] = body;
    second.updater.download();
    await second.phase('error');
    expect(second.updater.getInstall().errorCode).toBe(errorCode);
    expect(readdirSync(path.join(folder, 'cache'))).toEqual([]);
  }
  files['/feed/latest-linux.yml'] = '';
  second.updater.download();
  await second.phase('error');
  expect(second.updater.getInstall().errorCode).toBe('update/no-feed');
  server.close();
});

test('a version that cannot take the place of this one leaves a fresh start of the old', async () => {
  const { updater, events, downloaded, phase } = setUp({
    ...offered,
    replaceApp() {
      throw new Error('x'.repeat(800));
    },
  });
  await downloaded();
  updater.install();
  await phase('error');
  expect(updater.getInstall()).toMatchObject({ errorCode: 'update/install-failed', errorMessage: 'x'.repeat(500) });
  expect([events[0], events.at(-1)]).toEqual(['shutdown', 'start anew']);
});

test('a package is installed while the app stays open', async () => {
  let result: { ok: true } | { ok: false; message: string } = { ok: false, message: 'no password' };
  const { updater, events, downloaded, phase } = setUp({
    ...offered,
    installedAs: { method: 'deb', supported: true },
    packageInstaller: { install: async () => result, installedExecutable: () => '/opt/evu' },
  });
  await downloaded();
  updater.install();
  await phase('error');
  expect(events).toEqual(['[updates] in-app update install failed: no password']);
  expect(updater.getInstall()).toMatchObject({ errorCode: 'update/install-failed', errorMessage: 'no password' });

  result = { ok: true };
  await downloaded();
  updater.installOnQuit(); // needs a password
  updater.install();
  await expect
    .poll(() => events.slice(1))
    .toEqual(['[updates] deb 2.0.0 installed; restarting into it', 'shutdown', 'start /opt/evu']);
});

test('who quits with a downloaded version has it at the next start', async () => {
  const { updater, events, downloaded } = setUp(offered);
  updater.installOnQuit();
  await downloaded();
  updater.installOnQuit();
  expect(events).toEqual(['replace file false']);
});

test('failed downloads say why, and being offline is logged once', async () => {
  const offline = new TypeError('fetch failed', { cause: new Error('getaddrinfo ENOTFOUND feed') });
  const { updater, events, phase } = setUp({ findUpdate: () => Promise.reject(offline) });
  expect(updater.install()).toEqual({ accepted: false });
  for (let attempt = 0; attempt < 2; attempt++) {
    expect(updater.download().phase).toBe('downloading');
    await phase('error');
  }
  expect(updater.getInstall()).toMatchObject({
    errorCode: 'update/download-failed',
    errorMessage: 'fetch failed: getaddrinfo ENOTFOUND feed',
  });
  expect(events).toHaveLength(1);

  const none = setUp();
  none.updater.download();
  await none.phase('error');
  expect(none.updater.getInstall()).toMatchObject({
    errorCode: 'update/no-feed',
    errorMessage: 'The update feed has no newer version for this installation.',
  });
});

test('progress is shown four times a second, the newest at last', async () => {
  vi.useFakeTimers();
  const { updater, states } = setUp({
    findUpdate: async () => ({
      ...update,
      download: async (onProgress) => {
        for (let percent = 10; percent <= 60; percent += 10) {
          onProgress({ percent, transferred: 1, total: 2, bytesPerSecond: 3 });
          await new Promise((resolve) => setTimeout(resolve, 100));
        }
        return new Promise(() => {});
      },
    }),
  });
  updater.download();
  await vi.advanceTimersByTimeAsync(2000);
  expect(states.map(({ progress }) => progress?.percent)).toEqual([0, 30, 50, 60]);
});

test.each([
  ['download', 'ERR_CHECKSUM_MISMATCH', '', 'update/checksum'],
  ['download', undefined, 'SHA512 Checksum Mismatch', 'update/checksum'],
  ['download', 'ERR_UPDATER_INVALID_UPDATE_INFO', '', 'update/no-feed'],
  ['download', undefined, 'HttpError: 404', 'update/no-feed'],
  ['download', 'ENOSPC', 'disk full', 'update/download-failed'],
  ['install', 'ERR_CHECKSUM_MISMATCH', '', 'update/install-failed'],
] as const)('%s: %s %s', (step, code, message, expected) =>
  expect(classifyUpdateError(step, Object.assign(new Error(message), { code }))).toBe(expected),
);

test.each([
  ['linux', {}, '', { method: 'none', supported: false, reason: 'unknown-package' }],
  ['linux', { APPIMAGE: '/a', APPDIR: '/' }, 'deb', { method: 'appimage', supported: true }],
  ['linux', { APPIMAGE: '/editor', APPDIR: '/usr' }, 'deb', { method: 'deb', supported: true }],
  [
    'linux',
    { APPIMAGE: '/editor', APPDIR: '/gone' },
    '',
    { method: 'none', supported: false, reason: 'unknown-package' },
  ],
  ['linux', { SNAP: '/s' }, 'rpm\n', { method: 'rpm', supported: true }],
  ['linux', { SNAP: '/s' }, '', { method: 'none', supported: false, reason: 'sandboxed-package' }],
  ['win32', {}, '', { method: 'nsis', supported: true }],
  ['darwin', {}, '', { method: 'mac', supported: false, reason: 'unsigned-mac' }],
  ['freebsd', {}, '', { method: 'none', supported: false, reason: 'unsupported-platform' }],
] as const)('on %s with %j and the package type "%s"', async (platform, env, type, expected) => {
  writeFileSync(path.join(folder, 'package-type'), type);
  const copy = { platform, env, resources: folder, isMacSigned: async () => false };
  expect(await detectInstallMethod({ ...copy, packaged: true })).toEqual(expected);
  expect(await detectInstallMethod({ ...copy, packaged: false })).toMatchObject({ reason: 'dev-build' });
});

test('a file for another processor is never taken', () => {
  const files = ['a-arm64.AppImage', 'a.AppImage', 'only-arm64.deb'].map((url) => ({ url, sha512: 'x' }));
  const urls = (['x64', 'arm64'] as const).flatMap((arch) =>
    (['appimage', 'deb'] as const).map((method) => chooseFile(files, method, arch)?.url),
  );
  expect(urls).toEqual(['a.AppImage', undefined, 'a-arm64.AppImage', 'only-arm64.deb']);
});
