import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { Secrets } from '../../runtime/secrets.ts';
import { detectEvuAgentHarness, versionMatchesPin } from './evuAgent.ts';
import { fetchEvuModelWindows, fetchEvuUsageSummary } from './evuGateway.ts';
import { EvuKeychain } from './evuKeychain.ts';
import { writeSecretFileAtomic } from '../common/secretFile.ts';

let folder: string;
beforeAll(() => void (folder = mkdtempSync(join(tmpdir(), 'evu agent-'))));
afterAll(() => rmSync(folder, { recursive: true }));

test('finds the packaged program and judges its version, without showing it a vendor key', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'secret');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await detectEvuAgentHarness({ packaged: true, resourcesPath: folder })).toEqual({
    binPath: null,
    installed: false,
    version: null,
    versionOk: null,
  });
  mkdirSync(join(folder, 'evu-agent'));
  const binPath = join(folder, 'evu-agent/evu-agent');
  writeFileSync(binPath, '#!/bin/sh\necho evu-agent v0.1.0 $OPENAI_API_KEY\n', { mode: 0o755 });
  expect(await detectEvuAgentHarness({ packaged: true, resourcesPath: folder })).toEqual({
    binPath,
    installed: true,
    version: 'evu-agent v0.1.0',
    versionOk: true,
  });
  expect([null, '0.1.1', '0.1.0-rc.1', '0.1.0+5', '10.1.0', '0.1.0 (a)'].map(versionMatchesPin)).toEqual([
    ...Array(5).fill(false),
    true,
  ]);
});

test('keeps the access key encrypted, and says once that no keyring protects it', async () => {
  const file = join(folder, 'key.enc');
  const said: string[] = [];
  const keychain = new EvuKeychain(file, new Secrets(randomBytes(32), false), (line) => said.push(line));
  expect(await keychain.get()).toBeNull();
  await keychain.set('s3cret');
  expect(await keychain.get()).toBe('s3cret');
  expect(readFileSync(file, 'latin1')).not.toContain('s3cret');
  expect(said).toEqual([expect.stringMatching(/^\[evu-agent\] .*not protected by the system$/)]);
  expect(await new EvuKeychain(file, new Secrets(randomBytes(32), true)).get()).toBeNull();
  await keychain.set(' ');
  expect(await keychain.get()).toBeNull();
  await keychain.clear();
  await keychain.clear();
  await expect(new EvuKeychain(file, null).set('a')).rejects.toThrow('No usable credential store on this machine');
});

test('a secret file is replaced as a whole, for its owner only', async () => {
  const file = join(folder, 'secret');
  writeFileSync(file, 'old');
  chmodSync(file, 0o644);
  await writeSecretFileAtomic(file, 'new');
  expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['new', 0o600]);
  mkdirSync(join(folder, 'taken/by'), { recursive: true });
  await expect(writeSecretFileAtomic(join(folder, 'taken'), 'new')).rejects.toThrow('EISDIR');
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

const credentials = { agentKey: 'k', deviceId: 'd', gatewayUrl: 'https://g.example' };
const answering = (body: unknown, status = 200) => ({
  fetch: async (url: unknown, init?: RequestInit) => {
    expect([url, init?.headers]).toEqual([
      expect.stringMatching(/^https:\/\/g\.example\/v1\/(?:usage\/summary|models)$/),
      { Authorization: 'Bearer k', 'X-EVU-Device-Id': 'd', Accept: 'application/json' },
    ]);
    return new Response(typeof body === 'string' ? body : JSON.stringify(body), { status });
  },
});
const summary = { unit: 'credits', used: 1, budget: 5, remaining: 4, resetsAt: 'soon', extra: 1 };

test('reads the credits, or says why it cannot', async () => {
  expect(await fetchEvuUsageSummary(credentials, answering(summary))).toEqual(summary);
  const failure = (deps: Parameters<typeof fetchEvuUsageSummary>[1]) =>
    fetchEvuUsageSummary(credentials, deps).catch(({ code, message }) => [code, message]);
  expect(await failure(answering({ code: 'NO', message: 'no' }, 401))).toEqual(['NO', 'no']);
  expect(await failure(answering('<html>', 502))).toEqual(['HTTP_502', 'usage summary request failed (502)']);
  expect(await failure(answering({ ...summary, unit: 'usd' }))).toEqual(['VALIDATION_ERROR', expect.any(String)]);
  expect(await failure({ fetch: () => Promise.reject(new Error('offline')) })).toEqual([
    'GATEWAY_UNREACHABLE',
    'Evu gateway unreachable (https://g.example): offline',
  ]);
});

test('reads the context windows that make sense', async () => {
  const data = [
    { id: 'a', context_window: 10.9 },
    { id: 'b', context_window: 0 },
    { id: 'c', context_window: '9' },
    null,
  ];
  expect(await fetchEvuModelWindows(credentials, answering({ data }))).toEqual({ a: 10 });
  expect(await fetchEvuModelWindows(credentials, answering({ data }, 500))).toEqual({});
  expect(await fetchEvuModelWindows(credentials, answering('{'))).toEqual({});
});
