import { mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { shareAgentLogin } from './evuAgentLogin.ts';

const setUp = (env: NodeJS.ProcessEnv = {}) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-'));
  let kept: string | null = null;
  return {
    env,
    home: folder,
    identity: { packaged: false, resources: '/app', userData: folder },
    keychain: { get: async () => kept, set: async (key: string) => void (kept = key) },
    accessKey: 'key',
    login: async () => (kept ? { agentKey: kept, deviceId: 'd', gatewayUrl: 'https://g' } : null),
  };
};

test('the configured key reaches the panes and the runs without a terminal', async () => {
  const options = setUp();
  await shareAgentLogin(options);
  const file = options.env.EVU_AGENT_AUTH!;
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ agentKey: 'key', deviceId: 'd', gatewayUrl: 'https://g' });
  expect(process.platform === 'win32' || (statSync(file).mode & 0o77) === 0).toBe(true); // nobody else reads it
});

test('a login of the user goes before ours', async () => {
  const options = setUp();
  mkdirSync(path.join(options.home, '.evu-agent'));
  writeFileSync(path.join(options.home, '.evu-agent/auth.json'), '{}');
  await shareAgentLogin(options);
  expect(options.env.EVU_AGENT_AUTH).toBeUndefined();
});

test('an app that was started anew by itself, as after an update, has its login again', async () => {
  const options = setUp();
  await shareAgentLogin(options);
  await shareAgentLogin(options); // with the environment of the first
  expect(JSON.parse(readFileSync(options.env.EVU_AGENT_AUTH!, 'utf8'))).toMatchObject({ agentKey: 'key' });
});
