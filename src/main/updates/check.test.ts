import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { UpdateInstall, UpdateStatus } from '@halvek/shared/domain/appUpdate';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { websiteUrl } from '../common/endpoints.ts';
import { UpdateCheckService } from './check.ts';

const artifact = {
  os: 'linux',
  arch: 'x64',
  kind: 'deb',
  fileName: 'a.deb',
  path: '/a.deb',
  size: 1,
  sha256: '0a'.repeat(32),
};
const manifest = {
  schemaVersion: 1,
  product: 'halvek-evu',
  channel: 'stable',
  version: '1.5.0',
  releasedAt: '2026-01-01T10:00:00+02:00',
  commit: 'c0ffee',
  minimumSupportedVersion: '1.2.0',
  notes: 'New',
  artifacts: [{ ...artifact, more: 1 }],
  more: 1,
};

let reply: { status: number; body: unknown };
const server = createServer((_, response) => {
  response.writeHead(reply.status).end(JSON.stringify(reply.body));
});
let manifestUrl: string;
beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  manifestUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/latest.json`;
});
afterAll(() => server.close());

const serve = (change: object, status = 200) => (reply = { status, body: { ...manifest, ...change } });

test.each([
  ['1.4.0', 'available'],
  ['1.5.0-beta.2', 'available'],
  ['1.1.9', 'required'],
  ['1.5.0', 'up-to-date'],
  ['1.6.0', 'up-to-date'],
  ['dev', 'unknown'],
])('%s is %s', async (currentVersion, state) => {
  serve({});
  expect((await new UpdateCheckService({ currentVersion, manifestUrl }).check()).state).toBe(state);
});

test.each([
  { product: 'other' },
  { schemaVersion: 2 },
  { releasedAt: '2026-01-01T10:00:00' },
  { version: 'latest' },
  { artifacts: [{ ...artifact, kind: 'msi' }] },
  { artifacts: [{ ...artifact, sha256: '0A'.repeat(32) }] },
])('a manifest with %j is not believed', async (change) => {
  serve(change);
  expect((await new UpdateCheckService({ currentVersion: '1.4.0', manifestUrl }).check()).state).toBe('unknown');
});

test('failures are logged once, and what changes is pushed with the state of the installation', async () => {
  const lines: string[] = [];
  const pushed: UpdateStatus[] = [];
  let install: UpdateInstall = { phase: 'idle', method: 'deb', supported: true };
  let clock = 0;
  const updates = new UpdateCheckService({
    currentVersion: '1.4.0',
    manifestUrl,
    install: () => install,
    onChanged: (status) => pushed.push(status),
    log: (line) => lines.push(line),
    now: () => (clock += 1000),
  });
  expect(updates.getStatus()).toMatchObject({ state: 'unknown', install });
  serve({}, 404);
  await updates.check();
  await updates.check();
  expect(lines).toEqual(['[updates] manifest check unavailable: manifest request returned HTTP 404']);
  serve({});
  expect(await updates.check()).toMatchObject({ latestVersion: '1.5.0', notes: 'New', install });
  expect(pushed).toHaveLength(3);
  updates.installChanged();
  expect(pushed).toHaveLength(3);
  install = { ...install, phase: 'downloading' };
  updates.installChanged();
  expect(pushed.slice(3)).toEqual([{ ...pushed[2], install }]);
  serve({}, 500);
  expect(await updates.check()).toEqual({
    state: 'unknown',
    currentVersion: '1.4.0',
    checkedAt: expect.anything(),
    install,
  });
  expect(lines).toHaveLength(2);
});

test('without an address nothing is asked', async () => {
  const updates = new UpdateCheckService({ currentVersion: '1.4.0', manifestUrl: null });
  updates.start();
  expect(await updates.check()).toMatchObject({ state: 'unknown', notConfigured: true });
});

test('the site that tells of new versions also has the pages about them, unless another is named', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('EVU_WEBSITE_URL', '');
  vi.stubEnv('EVU_UPDATE_MANIFEST_URL', '');
  expect(websiteUrl()).toBeNull();
  vi.stubEnv('EVU_UPDATE_MANIFEST_URL', 'https://evu.example/downloads/desktop/latest.json');
  expect(websiteUrl()).toBe('https://evu.example');
  vi.stubEnv('EVU_WEBSITE_URL', 'https://www.evu.example/');
  expect(websiteUrl()).toBe('https://www.evu.example');
});
