import { HalvekCommand } from '@halvek/shared/ipc/halvek';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { useApp } from '../store/app.ts';
import { runCommands } from './commands.ts';
import { HalvekOverlay } from './HalvekOverlay.tsx';
import { LiveConversation, type LiveView } from './live/conversation.ts';
import { Hud } from './overlay/Hud.tsx';
import { buildHalvekContext, runHalvekTranscript } from './run.ts';
import { useHalvek } from './store.ts';
import { loadVoiceBackend } from '../voice/backend.ts';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const start = (replies: Replies = {}, settings = {}) => {
  const bridge = createSampleBridge(
    {},
    {
      'halvek:interpret': { commands: [{ type: 'help' }], say: '', source: 'rules', confidence: 1 },
      ...replies,
    },
  );
  bridge.install();
  useApp.getState().hydrate({ ...sampleSnapshot, settings: { ...sampleSnapshot.settings, ...settings } });
  return bridge;
};

test('what the app asks is the last thing said, is shown also without the overlay, and is answered by hand', async () => {
  const { push, inputs } = start(
    {
      'halvek:interpret': { commands: [{ type: 'help' }], say: '', source: 'rules', confidence: 1, lastWord: 'Sure?' },
      'halvek:answer': { ok: false, say: 'No such mission.' },
    },
    { voiceEnabled: false, maestroVoiceEnabled: false },
  );
  expect((await runHalvekTranscript('help, and delete it')).say).toMatch(/just ask\. Sure\?$/);
  render(<HalvekOverlay />);
  push('halvek:question', { question: 'Shall I delete it?' });
  await screen.findByText('Shall I delete it?');
  fireEvent.click(screen.getByRole('button', { name: 'Confirm' }));
  await waitFor(() => expect(inputs('halvek:answer')).toEqual([{ isYes: true }]));
  push('halvek:question', { question: null });
  await screen.findByText('No such mission.');
});

test("the agent's commands run also without the overlay, up to the first that fails", async () => {
  const { push, inputs } = start(
    { 'mission:pause': () => refuse('NOT_FOUND', 'No such mission.'), 'halvek:commandResult': { ok: true } },
    { voiceEnabled: false, maestroVoiceEnabled: false },
  );
  const { container } = render(<HalvekOverlay />);
  const commands: HalvekCommand[] = [
    { type: 'navigate', screen: 'memory' },
    { type: 'missionPause', missionId: 'x' },
    { type: 'navigate', screen: 'home' },
  ];
  push('halvek:command', { requestId: 'r', commands });
  const results = [{ ok: true }, { ok: false, message: 'No such mission.' }, { ok: false, message: 'skipped' }];
  await waitFor(() => expect(inputs('halvek:commandResult')).toEqual([{ requestId: 'r', results }]));
  expect([useApp.getState().screen, container.innerHTML]).toEqual(['memory', '']);
});

test('a mission that is done stays done', async () => {
  const { inputs } = start();
  const [mission] = useApp.getState().missions;
  useApp.setState({ missions: [{ ...mission!, status: 'done' }] });
  const ended = { ok: false, message: 'That mission has already ended.' };
  expect(await runCommands([{ type: 'missionAbort', missionId: mission!.id }])).toEqual([ended]);
  expect(inputs('mission:abort')).toEqual([]);
});

test('a draft that shall go on is started', async () => {
  const { inputs } = start();
  const { id: missionId } = sampleSnapshot.missions.find(({ status }) => status === 'draft')!;
  expect(await runCommands([{ type: 'missionResume', missionId }])).toEqual([{ ok: true }]);
  expect(inputs('mission:start')).toEqual([{ missionId }]);
});

test('a mission that could not start, go on or hear is not told as done', async () => {
  const noCli = 'No agent program is signed in.';
  const noMoney = 'Budget cap reached.';
  const failed = { ...sampleSnapshot.missions[0]!, status: 'failed' as const, summary: noCli };
  const { id: missionId } = failed;
  start({
    'mission:start': failed,
    'mission:resume': failed,
    'mission:sendMessage': { accepted: true, blocked: 'budget', message: noMoney },
  });
  const answerTo = async (command: object) => (await runCommands([HalvekCommand.parse(command)]))[0];
  expect(await answerTo({ type: 'missionCreate', brief: 'Add a login', mode: 'free' })).toEqual({
    ok: false,
    message: noCli,
  });
  expect(await answerTo({ type: 'missionResume', missionId })).toEqual({ ok: false, message: noCli });
  expect(await answerTo({ type: 'missionTell', missionId, text: 'Hurry' })).toEqual({ ok: false, message: noMoney });
});

test('a project that is closed, or was made up, is not told as the one in view', async () => {
  start();
  expect(await runCommands([{ type: 'workspaceActivate', workspaceId: 'x' }])).toMatchObject([{ ok: false }]);
});

test('a mission whose project is closed is not shown in another project', async () => {
  start();
  const { workspaces, missions } = useApp.getState();
  const { id, workspaceId } = missions[0]!;
  const others = workspaces.map((one) => (one.id === workspaceId ? { ...one, closed: true } : one));
  useApp.setState({ workspaces: others, activeWorkspaceId: null, activeMissionId: null });
  expect(await runCommands([{ type: 'missionSwitch', missionId: id }])).toMatchObject([{ ok: false }]);
  expect(useApp.getState().activeMissionId).toBeNull();
});

test('without a mission in focus, the board is that of the one at work; where none is, the answer says so', async () => {
  start();
  useApp.getState().setActiveMission(null);
  expect(await runCommands([{ type: 'cockpitTab', tab: 'board' }])).toEqual([{ ok: true }]);
  expect(useApp.getState()).toMatchObject({ activeMissionId: 'passkeys', cockpitTab: 'board' });
  useApp.setState({ activeMissionId: null, panes: [] });
  expect(await runCommands([{ type: 'cockpitTab', tab: 'board' }])).toEqual([
    { ok: false, message: 'No active mission' },
  ]);
});

test('with nothing set up it says so, opens no microphone, and tries live again at the next summon', async () => {
  const getUserMedia = vi.fn<() => void>();
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  const { inputs } = start(
    { 'voice:status': { hasBackend: false }, 'halvek:realtimeStart': () => refuse('halvek/realtime-no-api-key', '') },
    { voiceEnabled: true, halvekVoiceMode: 'realtime' },
  );
  await loadVoiceBackend();
  render(<Hud />);
  for (const summons of [1, 2]) {
    fireEvent.keyDown(window, { key: 'J', ctrlKey: true, shiftKey: true });
    await screen.findByText(/^No voice service is set up/);
    expect(inputs('halvek:realtimeStart')).toHaveLength(summons);
  }
  expect(getUserMedia).not.toHaveBeenCalled();
});

test('a live conversation begun right after a stop is not ended with the one before', async () => {
  const { push, inputs } = start({
    'halvek:realtimeStart': () => new Promise(() => {}),
    'halvek:realtimeStop': async () => {
      push('halvek:realtimeEvent', { type: 'state', state: 'stopped' });
      return { ok: true };
    },
  });
  const show = vi.fn<(view: LiveView) => void>();
  const conversation = new LiveConversation(show);
  void conversation.start(buildHalvekContext);
  conversation.stop();
  void conversation.start(buildHalvekContext);
  await waitFor(() => expect(inputs('halvek:realtimeStart')).toHaveLength(1));
  expect(show.mock.lastCall![0].state).toBe('connecting');
});

test('a live conversation hears which mission is in view as the person begins to speak', async () => {
  const { push, inputs } = start({ 'halvek:realtimeStart': () => new Promise(() => {}) });
  void new LiveConversation(() => {}).start(buildHalvekContext);
  await waitFor(() => expect(inputs('halvek:realtimeStart')).toHaveLength(1));
  const speak = () => push('halvek:realtimeEvent', { type: 'state', state: 'listening' });
  speak();
  useApp.setState({ activeMissionId: 'other' });
  for (const _ of ['first', 'again']) speak();
  expect(inputs('halvek:realtimeContext')).toMatchObject([{ context: { activeMissionId: 'other' } }]);
});

test('narration keeps the order, goes on after a failure, and forgets its queue when stopped', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { push, inputs } = start(
    { 'voice:synthesize': ({ text }) => (text === 'one' ? refuse('voice/network', 'down') : new Promise(() => {})) },
    { maestroVoiceEnabled: true },
  );
  const announce = (text: string) =>
    act(() => push('voice:announce', { text, level: 'info', missionId: null, missionName: null, workspaceName: null }));
  const spoken = () => inputs('voice:synthesize').map((input) => (input as { text: string }).text);
  useHalvek.setState({ collapsed: false });
  render(<Hud />);
  for (const text of ['one', 'two', 'three']) announce(text);
  await waitFor(() => expect(spoken()).toEqual(['one', 'two']));
  fireEvent.click(screen.getByRole('button', { name: 'Stop narration' }));
  announce('four');
  await waitFor(() => expect(spoken()).toEqual(['one', 'two', 'four']));
  warn.mockRestore();
});
