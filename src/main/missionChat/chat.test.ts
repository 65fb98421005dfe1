import { afterEach, expect, test, vi } from 'vitest';
import { maestroState } from '../state/maestro/fakeMaestro.ts';
import { aMission } from '../state/testing.ts';
import { MissionChatService } from './chat.ts';
import { chattingState } from './testing.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A started mission and its conversation; each entry is one millisecond later than the one before. */
const chatting = async (locale: 'en' | 'pt-BR' = 'en') => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  let time = 10;
  const { state, snapshot, maestro } = maestroState(
    { missions: [aMission()] },
    { broadcast: (channel, payload) => chat.handleBroadcast(channel, payload), now: () => time },
  );
  const chat: MissionChatService = new MissionChatService(state, { now: () => ++time });
  snapshot.settings.locale = locale;
  await state.missions.startMission('m1');
  const all = () => chat.list('m1', 0, 100);
  /** The texts of what is said from now on. */
  const since = () => {
    const before = all().length;
    return () =>
      all()
        .slice(before)
        .map(({ text }) => text);
  };
  return { state, mission: snapshot.missions[0]!, maestro, chat, all, since };
};

test('a mission is told from its brief to its summary', async () => {
  const { state, chat, all } = await chatting();
  const [first] = state.tasks.setMissionPlan('m1', ['Build it', 'Test it'])!;
  vi.advanceTimersByTime(20);
  state.tasks.updateTask(first!.id, 'running', null, null);
  state.notify('A notice', 'final', { missionId: 'm1', paneId: 'p1' });
  state.notify('Of no mission', 'info');
  chat.appendMaestroSay('m1', ' All fine. \n');
  state.missions.finishMission('m1');
  expect(all().map(({ role, kind, text }) => [role, kind, text])).toEqual([
    ['user', 'brief', 'Do it'],
    ['system', 'status', 'Mission is now planning.'],
    ['system', 'status', 'Mission is now running.'],
    ['maestro', 'plan', '1. Build it\n2. Test it'],
    ['system', 'task', 'Task "Build it" is running'],
    ['maestro', 'notify', 'A notice'],
    ['maestro', 'message', 'All fine.'],
    ['maestro', 'summary', state.get().missions[0]!.summary],
  ]);
  expect(all()[5]).toMatchObject({ level: 'info', meta: { paneId: 'p1' } });

  const newest = all().at(-1)!;
  expect(chat.list('m1', newest.at, 9)).toEqual([]);
  expect(chat.list('m1', 0, 2).map(({ kind }) => kind)).toEqual(['message', 'summary']);
  expect(() => chat.list('m2', 0, 2)).toThrow('Mission "m2" does not exist.');
});

test('after a restart, the conversation goes on where it was, and ends with its mission', async () => {
  const { state, chat, all } = await chatting();
  await chat.sendUserMessage('m1', 'Which colour?', [{ id: 'u1', path: '/a', name: 'a', size: 1, mime: 'text/plain' }]);
  state.missions.pauseMission('m1');
  const before = all();
  expect(before).toHaveLength(4);
  const restarted = new MissionChatService(state, { now: () => 0 }); // its clock was set back
  restarted.handleBroadcast('mission:update', state.get().missions[0]!);
  expect(restarted.list('m1', 0, 100)).toEqual(before);
  restarted.appendMaestroSay('m1', 'Blue');
  Object.assign(state.get().missions[0]!, { status: 'running' }); // as the next start finds it changed
  const texts = new MissionChatService(state).list('m1', before.at(-1)!.at, 9).map(({ text }) => text);
  expect(texts).toEqual(['Blue', 'Mission is now running.']);
  await state.missions.deleteMission('m1');
  restarted.handleBroadcast('user:notify', { message: 'Late', level: 'info', missionId: 'm1' });
  expect(state.missionLists.getMissionChat('m1')).toEqual([]);
});

test('a conversation that could not be read once is still there at the next start', async () => {
  const { state, chat } = await chatting();
  chat.appendMaestroSay('m1', 'Before');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(state.missionLists, 'getMissionChat').mockImplementationOnce(() => {
    throw new Error('disk I/O error');
  });
  new MissionChatService(state).appendMaestroSay('m1', 'After');
  const texts = new MissionChatService(state).list('m1', 0, 2).map(({ text }) => text);
  expect(texts).toEqual(['Before', 'After']);
});

test('a mission of an earlier version is not told as new after a restart', () => {
  const task = { missionId: 'm1', assignedPaneId: null, status: 'running', result: null, order: 0 } as const;
  const { state, chat } = chattingState({
    missions: [aMission({ status: 'running' }), aMission({ id: 'm2', status: 'done', summary: 'All built.' })],
    tasks: [{ ...task, id: 't1', title: 'Build it' }],
  });
  state.tasks.updateTask('t1', 'failed', 'no network', null);
  state.missions.renameMission('m2', 'The shop');
  expect(chat.list('m1', 0, 9).at(-1)).toMatchObject({ text: 'Task "Build it" is failed — no network' });
  expect(chat.list('m2', 0, 9).map(({ kind }) => kind)).toEqual(['brief']);
});

test('it is told in the language of the user', async () => {
  const { state, mission, since } = await chatting('pt-BR');
  const [task] = state.tasks.setMissionPlan('m1', ['Build it'])!;
  vi.advanceTimersByTime(20);
  const said = since();
  state.tasks.updateTask(task!.id, 'failed', 'no network', null);
  state.missions.pauseMission('m1');
  Object.assign(mission, { status: 'aborted', summary: 'too dear' });
  state.missions.missionChanged(mission);
  Object.assign(mission, { status: 'done', summary: ' ' });
  state.missions.missionChanged(mission);
  state.missions.missionChanged(mission);
  expect(said()).toEqual([
    'Tarefa "Build it" está com falha — no network',
    'A missão agora está pausada.',
    'Missão abortada: too dear',
    'Missão concluída.',
  ]);
});

test("the user's words reach the maestro, and its echo of them is left out", async () => {
  const { state, chat, maestro, since } = await chatting();
  state.attachUserSay((...words) => chat.appendUserSay(...words));
  const said = since();
  expect(await chat.sendUserMessage('m1', 'Faster, please')).toMatchObject({ role: 'user', kind: 'message' });
  expect(chat.appendMaestroSay('m1', 'Faster, please\n')).toBeNull();
  expect(chat.appendMaestroSay('gone', 'Hello')).toBeNull();

  const file = { id: 'u1', path: '/a.png', name: 'a.png', size: 1, mime: 'image/png' };
  const message = await chat.sendUserMessage('m1', ' ', [file]);
  expect(message).toMatchObject({ text: ' ', attachments: [{ id: 'u1', name: 'a.png', mime: 'image/png', size: 1 }] });
  expect(maestro.run.received).toEqual([
    'Faster, please',
    expect.stringMatching(/^\(No message text — see the attached files below\.\)\n\n\[USER ATTACHMENTS\]/),
  ]);
  await state.missions.sendUserMessage('m1', 'From the desk');
  state.missions.userAsked('m1', 'Close it?', { closes: true, choices: ['Close', 'Continue'] });
  await chat.sendUserMessage('m1', '2');
  expect(maestro.run.received.at(-1)).toBe('Continue');
  expect(said()).toEqual(['Faster, please', ' ', 'From the desk', '2']);
});

test('the same words to two missions at once stand in both conversations', async () => {
  const { state, chat, snapshot } = chattingState({ missions: ['m1', 'm2'].map((id) => aMission({ id })) });
  state.attachUserSay((...words) => chat.appendUserSay(...words));
  for (const mission of snapshot.missions) Object.assign(mission, { status: 'done' });
  await Promise.all([state.missions.sendUserMessage('m2', 'Go on'), chat.sendUserMessage('m1', 'Go on')]);
  for (const id of ['m1', 'm2']) expect(chat.list(id, 0, 100).filter(({ text }) => text === 'Go on')).toHaveLength(1);
});

test('a paused mission goes on with a message', async () => {
  const { state, chat, maestro } = await chatting();
  state.missions.pauseMission('m1');
  expect(await chat.sendUserMessage('m1', 'Use tabs')).toMatchObject({ text: 'Use tabs' });
  expect(maestro.run.options.brief).toContain('User message: Use tabs');
});

test('a message that nobody takes is refused, and leaves no trace', async () => {
  const { state, chat, mission, maestro, since } = await chatting();
  const said = since();
  const refusal = (text = 'Hello') => chat.sendUserMessage('m1', text).catch(({ status, code }) => `${status} ${code}`);
  state.missions.pauseMission('m1');
  mission.status = 'draft';
  expect(await refusal()).toBe('409 MAESTRO_UNAVAILABLE');
  expect(said()).not.toContain('Hello');

  state.missions.finishMission('m1');
  Object.assign(mission, { maxUsd: 1, usd: 1 });
  expect(await refusal()).toBe('409 BUDGET_EXCEEDED');
  mission.maxUsd = 2;
  expect(await refusal('One more thing')).toMatchObject({ text: 'One more thing' });
  expect(maestro.run.options.brief).toContain('User message: One more thing');
});
