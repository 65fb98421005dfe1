import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Settings } from '@halvek/shared/ipc/settings';
import { expect, test, vi } from 'vitest';
import type { CliDetector } from '../models/clis.ts';
import { defaultSnapshot } from '../settings/defaults.ts';
import { aCli, aMission, aSquad, testState } from '../testing.ts';

const stateWith = async (settings: Partial<Settings>, clis?: CliInfo[]) => {
  const { state } = testState({ settings: { ...defaultSnapshot().settings, ...settings } });
  if (clis) {
    state.attachCliDetector(async () => clis);
    await state.models.refreshClis();
  }
  return state;
};

const ready = (adapter: AdapterId) => aCli({ adapter });
const unready = (adapter: AdapterId, setupHint: string | null = null) => aCli({ adapter, needsSetup: true, setupHint });
const missing = (adapter: AdapterId) => aCli({ adapter, installed: false });

test.each<[string, Partial<Settings>, CliInfo[]?]>([
  ['claude-code', {}],
  ['codex', { maestroModel: 'gpt-6-sol' }],
  ['codex', {}, [unready('claude'), ready('codex')]],
  ['claude-code', { maestro: 'gemini' }, [ready('claude'), missing('gemini')]],
  ['codex', { maestro: 'claude-code', maestroModel: 'gpt-6-sol' }, [ready('claude'), ready('codex')]],
  ['claude-code', { maestro: 'claude-code', maestroModel: 'gpt-6-sol' }, [ready('claude'), unready('codex')]],
])('a new mission is led by %s', async (expected, settings, clis) => {
  const { maestros } = await stateWith(settings, clis);
  expect(await maestros.resolveMaestro()).toBe(expected);
});

test.each([
  [
    'Install Claude Code, Codex, Gemini CLI, Cursor CLI or Grok CLI and log in once.',
    [missing('claude'), ready('shell')],
  ],
  ['claude: Log in first; codex: needs setup.', [unready('claude', 'Log in first.'), unready('codex'), ready('shell')]],
])('without a usable CLI the user is told: %s', async (advice, clis) => {
  const { maestros } = await stateWith({ maestro: 'gemini' }, clis);
  const message = `No maestro backend is usable. Usable CLIs: none. ${advice}`;
  await expect(maestros.resolveMaestro()).rejects.toMatchObject({ code: 'MAESTRO_UNAVAILABLE', message });
});

test('a CLI that only the shell of the person knows can lead, too', async () => {
  const { state } = testState();
  state.attachCliDetector(async (_, everywhere) => [everywhere ? ready('codex') : missing('codex')]);
  await state.models.refreshClis();
  expect(await state.maestros.resolveMaestro()).toBe('codex');
});

test('Evu Agent leads when it is ready since a moment ago, and no other one is paid for', async () => {
  const { state } = testState({ settings: { ...defaultSnapshot().settings, maestro: 'evu-agent' } });
  state.attachCliDetector(async () => [ready('claude')]);
  let needsSetup = true;
  state.attachEvuProbe(async () => aCli({ adapter: 'evu', needsSetup }));
  await state.models.refreshClis();
  expect(await state.maestros.resolveMaestro()).toBe('claude-code');
  needsSetup = false;
  expect(await state.maestros.resolveMaestro()).toBe('evu-agent');
});

test('looking who would lead starts no program, also where none can', async () => {
  const { state } = testState();
  const detect = vi.fn<CliDetector>(async () => [missing('codex')]);
  state.attachCliDetector(detect);
  await state.models.refreshClis();
  await expect(state.maestros.leaderOf({ squadId: null })).rejects.toMatchObject({ code: 'MAESTRO_UNAVAILABLE' });
  expect(detect).toHaveBeenCalledOnce();
});

test("the mission's models decide on the backend, and then on the maestro's model", async () => {
  const { maestros } = await stateWith({});
  const choose = (backend: MaestroBackend, maestroModel: string | null, modelPool: string[], agentModels = {}) => {
    const squad = aSquad({ maestroModel });
    const mission = aMission({ modelPool, agentModels });
    const chosen = maestros.resolveMaestroInPool(backend, squad, mission, [ready('claude')]);
    return [chosen, maestros.resolveMaestroModel(chosen, squad, mission)];
  };
  expect(choose('claude-code', 'opus', [])).toEqual(['claude-code', 'opus']);
  expect(choose('claude-code', 'opus', ['gpt-6-astra'])).toEqual(['codex', 'gpt-6-astra']);
  expect(choose('claude-code', 'haiku', ['sonnet', 'gpt-6-astra'])).toEqual(['claude-code', 'sonnet']);
  expect(choose('claude-code', 'haiku', ['sonnet', 'opus'], { maestro: 'opus' })).toEqual(['claude-code', 'opus']);
  expect(choose('claude-code', 'haiku', [], { maestro: 'opus' })).toEqual(['claude-code', 'haiku']);
});

test.each([
  ['gemini-3-pro', [], 'codex', { model: 'gemini-3-pro', why: 'program' }],
  ['gpt-6-astra', [], 'codex', null],
  [null, [], 'codex', null],
  ['gpt-6-astra', ['gpt-6-sol'], 'codex', { model: 'gpt-6-astra', why: 'pool' }],
])(
  'before a mission, it is told who leads a squad that names %s, with the pool %j',
  async (maestroModel, modelPool, backend, leftOut) => {
    const { state, snapshot } = testState({ customSquads: [aSquad({ maestroModel })] });
    state.attachCliDetector(async () => [ready('codex'), ready('gemini')]);
    await state.models.refreshClis();
    expect(await state.maestros.leaderOf({ squadId: snapshot.customSquads[0]!.id, modelPool })).toMatchObject({
      backend,
      leftOut,
    });
  },
);

test('a maestro never starts on a model of another CLI', async () => {
  const { maestros } = await stateWith({ maestroModel: 'gpt-6-sol' });
  const models = (['claude-code', 'codex', 'evu-agent', 'mock'] as const).map((backend) =>
    maestros.resolveMaestroModel(backend, null),
  );
  expect(models).toEqual([null, 'gpt-6-sol', 'evu-core', null]);
  const squad = aSquad({ maestroModel: 'no-such-model' });
  expect(maestros.resolveMaestroModel('mock', squad)).toBeNull();
});

test.each<[AdapterId | null, Partial<Settings>, CliInfo[]?]>([
  [null, { defaultAdapter: 'claude' }, [ready('claude')]],
  [null, { defaultAdapter: 'shell' }],
  ['codex', { defaultAdapter: 'codex' }],
  ['codex', { defaultAdapter: 'codex' }, [ready('codex')]],
  [null, { defaultAdapter: 'codex' }, [unready('codex')]],
  ['codex', { defaultAdapter: 'codex', defaultEngine: 'mock' }, [unready('codex')]],
])('executors run on %s by default', async (expected, settings, clis) => {
  const { maestros } = await stateWith(settings, clis);
  expect(await maestros.userDefaultAdapter()).toBe(expected);
});
