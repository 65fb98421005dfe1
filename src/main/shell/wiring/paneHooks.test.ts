import { afterEach, expect, test, vi } from 'vitest';
import { aPane, testState } from '../../state/testing.ts';
import { createPaneHooks, type PaneHookServices } from './paneHooks.ts';

afterEach(() => vi.unstubAllEnvs());

const hooksOver = (services: Partial<PaneHookServices> = {}) => {
  const { state } = testState();
  Object.assign(state.getSettings(), { openaiApiKey: 'sk-openai', geminiApiKey: 'gemini' });
  return createPaneHooks({
    state: () => state,
    bridge: () => ({ serverCommandForPane: (id) => ['relay', '--pane', id], serverEnv: () => ({ SWITCH: '1' }) }),
    keychain: { get: () => 'key' },
    evuHarness: async () => ({ installed: true, binPath: '/bin/evu-agent', version: '0.1.0', versionOk: true }),
    ...services,
  });
};

test('a mission pane reaches the board as itself; others get no server of ours', async () => {
  const hooks = hooksOver();
  const inMission = aPane({ id: 'p1', missionId: 'm1', adapter: 'codex' });
  expect(await hooks.paneMcpConfig(inMission)).toMatchObject({
    mcpServers: { 'evu-board': { command: 'relay', args: ['--pane', 'p1'], env: { SWITCH: '1' } } },
  });
  expect(await hooks.paneMcpConfig({ ...inMission, missionId: null })).toBeUndefined();
  expect(await hooksOver({ bridge: () => null }).paneMcpConfig(inMission)).toBeUndefined();
});

test.each([
  ['codex', { OPENAI_API_KEY: 'sk-openai' }],
  ['gemini', { GEMINI_API_KEY: 'gemini' }],
  ['claude', {}],
] as const)('%s gets only its own key', (adapter, env) => {
  expect(hooksOver().paneExtraEnv(aPane({ adapter, missionId: null }))).toEqual(env);
});

test('our own agent is ready only with a program, a key and a gateway', async () => {
  vi.stubEnv('EVU_AGENT_GATEWAY_URL', 'https://gateway.example');
  expect(await hooksOver().evuCliProbe()).toMatchObject({ loggedIn: true, needsSetup: false, setupHint: null });
  const locked = () => {
    throw new Error('locked');
  };
  expect(await hooksOver({ keychain: { get: locked } }).evuCliProbe()).toMatchObject({
    loggedIn: false,
    needsSetup: true,
    setupHint: 'Evu Agent has no credential on this machine yet.',
  });
  vi.stubEnv('EVU_AGENT_GATEWAY_URL', '');
  expect(await hooksOver().evuCredentials()).toBeNull();
});
