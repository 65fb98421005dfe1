import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { isModelOption, setDiscoveredModels } from '@halvek/shared/domain/modelCatalog';
import { afterEach, expect, test, vi } from 'vitest';
import { aCli, testState } from '../testing.ts';
import type { CliDetector } from './clis.ts';
import { DISCOVERY_INTERVAL_MS, type ModelDiscoverer } from './discovery.ts';

afterEach(() => setDiscoveredModels({}));

const setUp = () => {
  const clock = { now: 1_000_000 };
  const kit = testState({}, { now: () => clock.now });
  const detect = vi.fn<CliDetector>(async () => [aCli()]);
  kit.state.attachCliDetector(detect);
  return { ...kit, models: kit.state.models, clock, detect };
};

test('the list of CLIs is kept for half a minute, and a failed detection leaves it', async () => {
  const { models, clock, detect } = setUp();
  expect(await models.clisFresh(false)).toBeNull();
  expect(detect).not.toHaveBeenCalled();
  const first = await models.clisFresh(true);
  expect(first).toEqual([aCli()]);

  clock.now += 10_000;
  expect(await models.clisFresh(true)).toBe(first);
  expect(detect).toHaveBeenCalledTimes(1);
  clock.now += 30_000;
  detect.mockRejectedValue(new Error('no PATH'));
  expect(await models.clisFresh(true)).toBe(first);
  expect(detect).toHaveBeenCalledTimes(2);
  await expect(models.refreshClis()).rejects.toThrow('no PATH');
  expect(models.clis).toBe(first);
});

test('a program or a login that has come since the last look counts at once, and the window hears of it', async () => {
  const { state, models, detect, pushed } = setUp();
  let trace = 'signed out';
  state.attachCliDetector(detect, async () => trace);
  detect.mockResolvedValue([aCli({ needsSetup: true })]);
  await models.refreshClis();
  trace = 'signed in';
  detect.mockResolvedValue([aCli()]);
  expect(await models.clisFresh(false)).toEqual([aCli()]);
  expect(await models.clisFresh(false, Infinity)).toEqual([aCli()]);
  expect(detect).toHaveBeenCalledTimes(2);
  expect(pushed('state:patch')).toEqual([{ clis: [aCli({ needsSetup: true })] }, { clis: [aCli()] }]);
});

test('nobody is answered from what was found before a key was entered', async () => {
  const { state, models, detect } = setUp();
  state.settings.updateSettings({ geminiApiKey: 'key' });
  expect(detect).not.toHaveBeenCalled();
  await models.refreshClis();

  const before = Promise.withResolvers<CliInfo[]>();
  detect.mockReturnValueOnce(before.promise);
  const overtaken = models.refreshClis();
  const withKey = [aCli({ adapter: 'codex' })];
  detect.mockResolvedValue(withKey);
  state.settings.updateSettings({ openaiApiKey: 'key' });
  expect(await models.clisFresh(false)).toEqual(withKey);
  before.resolve([]);
  await overtaken;
  expect(models.clis).toEqual(withKey);
});

test('our own agent CLI joins the list at the next look, unless its probe fails', async () => {
  const { state, models } = setUp();
  await models.refreshClis();
  const { adapter: _, ...found } = aCli();
  state.attachEvuProbe(async () => found);
  expect((await models.clisFresh(true))?.map(({ adapter }) => adapter)).toEqual(['claude', 'evu']);
  state.attachEvuProbe(() => Promise.reject(new Error('broken')));
  expect(await models.clisFresh(true)).toEqual([aCli()]);
});

test('models are asked for when other CLIs are ready, after ten minutes, or on demand', async () => {
  const { state, models, clock } = setUp();
  const discover = vi.fn<ModelDiscoverer>(async () => ({}));
  state.attachModelDiscovery(discover);
  const runs = async (...[clis, force]: Parameters<typeof models.refreshDiscoveredModels>) => {
    discover.mockClear();
    await models.refreshDiscoveredModels(clis, force);
    return discover.mock.calls.length;
  };
  const codex = aCli({ adapter: 'codex' });
  expect(await runs([aCli()])).toBe(1);
  expect(await runs([aCli()])).toBe(0);
  expect(await runs([aCli(), { ...codex, needsSetup: true }])).toBe(0);
  expect(await runs([aCli(), codex])).toBe(1);
  expect(await runs([codex, aCli()])).toBe(0);
  expect(await runs([codex, aCli({ version: '2' })])).toBe(1);
  expect(await runs([codex, aCli({ version: '2' })], true)).toBe(1);
  clock.now += DISCOVERY_INTERVAL_MS;
  expect(await runs([codex, aCli({ version: '2' })])).toBe(1);
});

test('discovered models reach the catalogue and the UI, once, and never from an overtaken discovery', async () => {
  const { state, models, pushed } = setUp();
  const model = (id: string) => ({
    id,
    label: id,
    adapter: 'codex' as const,
    tier: 'fast' as const,
    cost: 'low' as const,
    bestFor: '',
  });
  const answers: ((id: string) => void)[] = [];
  state.attachModelDiscovery(() => new Promise((resolve) => answers.push((id) => resolve({ codex: [model(id)] }))));
  const runs = [models.refreshDiscoveredModels([aCli()]), models.refreshDiscoveredModels([aCli()], true)];
  answers[1]!('gpt-new');
  answers[0]!('gpt-old');
  await Promise.all(runs);
  models.setDiscoveredModels({ codex: [model('gpt-new')] });
  expect(pushed('state:patch')).toEqual([{ discoveredModels: { codex: [model('gpt-new')] } }]);
  expect(['gpt-new', 'gpt-old'].map(isModelOption)).toEqual([true, false]);

  models.setModelWindows({ a: 1, b: 2 });
  models.setModelWindows({ b: 2, a: 1 });
  models.setModelWindows({ a: 1 });
  expect(pushed('state:patch').slice(1)).toEqual([{ modelWindows: { a: 1, b: 2 } }, { modelWindows: { a: 1 } }]);
});
