import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { BOT_TEACH_MAX_RECORDING_MS } from '@halvek/shared/domain/teach/recording';
import type { WebAccount } from '@halvek/shared/domain/web/account';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SkillStore } from '../skills/store.ts';
import { testState } from '../state/testing.ts';
import type { TeachModel } from './draft/compile.ts';
import type { TeachRecorder, TeachRecorderOptions } from './recorder/window.ts';
import { createTeachService } from './service.ts';

const SITE = 'https://shop.example';

const setUp = (model: TeachModel | null = null) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-teach-'));
  const account = { id: 'shop', label: 'Shop', site: SITE, probeUrl: `${SITE}/me` } as WebAccount;
  const { state } = testState({ webAccounts: [account] });
  const store = new SkillStore(folder);
  const windows: TeachRecorderOptions[] = [];
  const close = vi.fn<() => Promise<void>>(async () => {});
  const recorder = vi.fn<TeachRecorder>(async (options) => (windows.push(options), { close }));
  const service = createTeachService(state, { store, recorder, model, executor: { run: async () => ({}) as never } });
  const { recordings } = service;
  onTestFinished(async () => {
    vi.useRealTimers();
    await recordings.shutdown();
    rmSync(folder, { recursive: true });
  });
  const start = (more: object = {}) => recordings.start({ description: 'Look', accountId: 'shop', ...more });
  const show = async () => {
    const { id } = await start();
    windows.at(-1)!.onNavigate(1, `${SITE}/me`, true);
    return id;
  };
  const becomes = (id: string, status: string) => vi.waitUntil(() => recordings.find(id)?.status === status);
  return { ...service, state, store, windows, recorder, close, start, show, becomes };
};

test.each([
  [{ accountId: 'none' }, 'bots/not-found'],
  [{ startUrl: 'https://other.example' }, 'bots/teach-invalid'],
  [{ description: '\u200b' }, 'bots/teach-invalid'],
])('%o starts no recording', async (input, code) => {
  await expect(setUp().start(input)).rejects.toMatchObject({ code });
});

test('a recording ends with its account, and with no other', async () => {
  const { recordings, close, show } = setUp();
  await show();
  await recordings.leaveAccount('other');
  expect(close).not.toHaveBeenCalled();
  await recordings.leaveAccount('shop');
  expect([close.mock.calls.length, recordings.find()]).toEqual([1, null]);
});

test('one recording at a time; one that fails to open or is cancelled meanwhile leaves nothing', async () => {
  const { recordings, recorder, close, start } = setUp();
  recorder.mockRejectedValueOnce(new Error('no screen'));
  await expect(start()).rejects.toThrow('could not open the recording window: no screen');
  const opening = start();
  const second = start();
  expect(await recordings.cancel(recordings.find()!.id)).toBe(true);
  await expect(second).rejects.toMatchObject({ code: 'bots/teach-busy' });
  expect((await opening).status).toBe('canceled');
  expect(close).toHaveBeenCalled();
  expect(recordings.find()).toBeNull();
});

test('the closed window and the time limit stop a recording; an empty one fails', async () => {
  const { recordings, windows, start, show, becomes } = setUp();
  const first = await show();
  windows[0]!.onClosed();
  await becomes(first, 'ready');
  expect(await recordings.cancel(first)).toBe(false);
  vi.useFakeTimers();
  const { id } = await start();
  await vi.advanceTimersByTimeAsync(BOT_TEACH_MAX_RECORDING_MS);
  expect(recordings.find(id)).toMatchObject({ status: 'failed', error: 'Nothing was recorded.' });
});

test('quitting ends a model that hangs', async () => {
  const model = vi.fn<TeachModel>(
    (_system, _user, signal) => new Promise((end) => signal.addEventListener('abort', () => end(null))),
  );
  const { recordings, show } = setUp(model);
  await recordings.stop(await show());
  await vi.waitUntil(() => model.mock.calls.length);
  await recordings.shutdown();
  expect(model.mock.calls[0]![2].aborted).toBe(true);
});

test('a draft outlives failed saves, and only the chosen bots have the skill', async () => {
  const { state, store, recordings, skills, save, skillsForBot, runForBot, show, becomes } = setUp();
  const hire = (name: string, count: number) =>
    state.bots.createBot({ name, tools: { skills: Array.from({ length: count }, (_, at) => `s${at}`) } }).id;
  const [ada, bob, full] = [hire('Ada', 0), hire('Bob', 31), hire('Full', 32)];
  const recordingId = await show();
  await recordings.stop(recordingId);
  await becomes(recordingId, 'ready');

  await expect(save(recordingId, {}, [ada, full])).rejects.toThrow('bot "Full" already has 32 skills');
  vi.spyOn(store, 'saveTaught').mockRejectedValueOnce(new Error('ENOSPC'));
  await expect(save(recordingId, {}, [ada])).rejects.toThrow('ENOSPC');
  const [saved] = await Promise.all([save(recordingId, {}, [ada, bob]), save(recordingId, {}).catch(() => {})]);
  const { id } = saved;
  expect(await skills.list()).toMatchObject([{ id, botIds: [ada, bob] }]);

  await skills.setBots(id, [bob]);
  expect((await skills.update(id, { name: 'Peek' })).markdown).toContain('Peek');
  expect([await skillsForBot(ada), await skillsForBot(bob)]).toMatchObject([[], [{ name: 'Peek' }]]);
  await expect(runForBot(ada, id, null!)).rejects.toMatchObject({ code: 'bots/not-found' });
  expect([await skills.delete(id), await skills.delete(id)]).toEqual([true, false]);
  expect(state.bots.getBot(bob)!.tools.skills).toHaveLength(31);
});
