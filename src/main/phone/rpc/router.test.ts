import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { aMission, aPane, aTask } from '../../state/testing.ts';
import { testLink, until, jumpingClock } from '../testing.ts';

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
const WEBM = Buffer.from('1a45dfa3', 'hex');
const missionId = 'm1';
const paneId = 'p1';

const steering = async (...[fields, options]: Parameters<typeof testLink>) => {
  const desktop = await testLink(
    { missions: [aMission(), aMission({ id: 'm2' })], panes: [aPane()], ...fields },
    options,
  );
  await desktop.state.missions.startMission(missionId);
  const phone = await desktop.pair();
  const refusal = (method: string, params?: unknown) =>
    phone.call(method, params).catch(({ message }: Error) => message);
  return { ...desktop, phone, refusal };
};

test('each refusal has its code, and an unexpected failure tells nothing', async () => {
  const { refusal, snapshot, state } = await steering();
  for (const [method, params, answer] of [
    ['Snapshot', {}, 'METHOD_NOT_FOUND: Unknown method'],
    ['constructor', {}, 'METHOD_NOT_FOUND'],
    ['snapshot', { all: true }, 'INVALID_PARAMS: (root): '],
    ['mission.messages', { missionId, since: 1, before: 2 }, 'since and before are mutually exclusive'],
    ['mission.send', { missionId }, 'text or attachmentIds required'],
    ['mission.get', { missionId: 'm9' }, 'NOT_FOUND: Mission "m9" not found.'],
    ['mission.control', { missionId, action: 'close' }, 'INVALID_PARAMS: action: '],
    ['mission.control', { missionId: 'm2', action: 'pause' }, 'CONFLICT: Cannot pause a mission that is "draft".'],
    ['upload.begin', { name: 'a', mime: 'audio/aac', size: 1, kind: 'image' }, 'mime does not match kind'],
    ['pane.send', { paneId, text: 'ls\r' }, 'INVALID_PARAMS: text: '],
    ['pane.scrollback', { paneId }, 'FORBIDDEN'],
  ] as const) {
    expect(await refusal(method, params)).toContain(answer);
  }
  snapshot.missions[0]!.name = 'x'.repeat(768_000);
  expect(await refusal('snapshot')).toBe('PAYLOAD_TOO_LARGE: Result too large.');
  state.missions.abortMission = () => Promise.reject(new Error('/home/ana/secret'));
  expect(await refusal('mission.control', { missionId, action: 'abort' })).toBe('INTERNAL: Internal error.');
});

test('the largest photo arrives byte for byte, for the phone and the mission that it was sent for', async () => {
  const { phone, refusal, pair, maestro } = await steering();
  const other = await pair();
  const photo = Buffer.concat([PNG, randomBytes(10 * 2 ** 20 - PNG.length)]);
  const uploadId = await phone.upload('shot.exe', 'image/png', photo);
  await expect(other.call('upload.commit', { missionId, uploadId })).rejects.toThrow('NOT_FOUND');
  const attachmentIds = [(await phone.call('upload.commit', { missionId, uploadId })).attachmentId];
  await expect(other.call('mission.send', { missionId, attachmentIds })).rejects.toThrow('NOT_FOUND');
  expect(await refusal('mission.send', { missionId: 'm2', attachmentIds })).toContain('NOT_FOUND');
  await phone.call('mission.send', { missionId, attachmentIds });
  expect(readFileSync(/- (.*shot\.png)/.exec(maestro.runs[0]!.received.at(-1)!)![1]!).equals(photo)).toBe(true);

  const disguised = await phone.upload('a', 'image/jpeg', PNG);
  expect(await refusal('upload.commit', { missionId, uploadId: disguised })).toContain('UNSUPPORTED_MEDIA');
});

test('a voice note becomes a message, with which a paused mission goes on, unless its phone is revoked', async () => {
  const transcribe = vi.fn<() => Promise<{ text: string }>>();
  const { phone, refusal, link, maestro, state } = await steering({}, { transcribe });
  const speak = async () => refusal('voice.send', { missionId, uploadId: await phone.upload('a', 'audio/webm', WEBM) });
  transcribe.mockRejectedValueOnce(new Error('No key.')).mockResolvedValueOnce({ text: ' ' });
  expect(await speak()).toBe('TRANSCRIPTION_FAILED: No key.');
  expect(await speak()).toBe('TRANSCRIPTION_FAILED: No speech recognised in the audio.');
  state.missions.pauseMission(missionId);
  transcribe.mockResolvedValueOnce({ text: ' Ship it ' });
  expect(await speak()).toMatchObject({ text: 'Ship it' });
  expect(transcribe).toHaveBeenLastCalledWith(WEBM.toString('base64'), 'audio/webm');

  const heard = Promise.withResolvers<{ text: string }>();
  transcribe.mockReturnValueOnce(heard.promise);
  void speak();
  await until(() => transcribe.mock.calls.length === 4);
  await link.revokeDevice(phone.id);
  heard.resolve({ text: 'Delete it' });
  await new Promise(setImmediate);
  expect(maestro.runs).toHaveLength(2);
  expect(maestro.run.options.brief).toContain('User message: Ship it');
  expect(maestro.run.received).toEqual([]);
});

test('an aborted mission is paged two at a time with every entry once, in both directions', async () => {
  const { phone, chat, state, repo } = await steering({ tasks: ['a', 'b', 'c', 'd'].map((id) => aTask({ id })) });
  for (const task of state.get().tasks) state.tasks.updateTask(task.id, 'running', null, null);
  await phone.call('mission.control', { missionId, action: 'abort' });
  expect(repo.stored.missions[0]!.status).toBe('aborted'); // a kill now does not start it again
  const all = chat.list(missionId, 0, 500).map(({ id }) => id);
  const read = async (cursor: object, next: (page: { at: number }[]) => object): Promise<string[][]> => {
    const { messages, hasMore } = await phone.call('mission.messages', { missionId, limit: 2, ...cursor });
    return [messages.map(({ id }: { id: string }) => id), ...(hasMore ? await read(next(messages), next) : [])];
  };
  expect((await read({ since: 0 }, (page) => ({ since: page.at(-1)!.at }))).flat()).toEqual(all);
  expect((await read({}, (page) => ({ before: page[0]!.at }))).reverse().flat()).toEqual(all);
});

test('with pane control a phone types and reads; switched off, even the waiting output stays here', async () => {
  const { phone, refusal, snapshot, panes, broadcast, link, chat } = await steering({
    panes: [1, 2, 3, 4, 5].map((at) => aPane({ id: `p${at}` })),
  });
  snapshot.settings.remoteAllowPaneControl = true;
  await phone.call('pane.send', { paneId, text: 'ls\t', submit: false });
  await phone.call('pane.keys', { paneId, key: 'up' });
  await phone.call('pane.send', { paneId, text: 'Go' });
  expect([panes.written.map(({ data }) => data), panes.sent.at(-1)!.prompt]).toEqual([['ls\t', '\x1b[A'], 'Go']);
  for (const id of ['p1', 'p2', 'p3', 'p4', 'p1']) await phone.call('pane.subscribe', { paneId: id });
  expect(await refusal('pane.subscribe', { paneId: 'p5' })).toContain('BUSY');

  const print = (chunk: string) => broadcast('pane:event', { type: 'data', paneId, chunk });
  for (const chunk of ['x'.repeat(70_000), '\x1b[1mend\r\n']) print(chunk);
  await until(() => phone.heard('pane.output').length === 4);
  expect(
    phone
      .heard('pane.output')
      .map(({ chunk }) => chunk)
      .join(''),
  ).toBe(`${'x'.repeat(63_996)}end\n`);

  jumpingClock();
  print('secret');
  snapshot.settings.remoteAllowPaneControl = false;
  link.paneControlChanged();
  snapshot.settings.remoteAllowPaneControl = true;
  vi.advanceTimersByTime(250);
  chat.appendMaestroSay(missionId, 'The last');
  await until(() => phone.heard('mission.message').length > 0);
  expect(phone.heard('pane.output')).toHaveLength(4);
});

test('eight requests of a phone run at a time', async () => {
  const { phone, refusal, snapshot, panes } = await steering();
  snapshot.settings.remoteAllowPaneControl = true;
  const interrupted = Promise.withResolvers<boolean>();
  panes.interrupt = () => interrupted.promise;
  const running = Array.from({ length: 8 }, () => phone.call('pane.interrupt', { paneId }));
  expect(await refusal('snapshot')).toBe('BUSY: Too many requests in flight.');
  interrupted.resolve(true);
  await Promise.all(running);
  await phone.call('snapshot');
});

test('a burst of changes is pushed once, an endless one every two seconds, and no change not at all', async () => {
  jumpingClock();
  const { phone, state } = await steering();
  const pushedFor = async (names: string[], pause: number) => {
    phone.events.length = 0;
    for (const name of names) {
      state.missions.renameMission(missionId, name);
      vi.advanceTimersByTime(pause);
    }
    vi.advanceTimersByTime(500);
    await phone.call('snapshot');
    return phone.heard('snapshot.changed').map(({ missions }) => missions[0].name);
  };
  expect(await pushedFor(['a', 'b', 'c'], 100)).toEqual(['c']);
  expect(await pushedFor(['c'], 100)).toEqual([]);
  expect(await pushedFor(['1', '2', '3', '4', '5', '6', '7', '8'], 300)).toEqual(['7', '8']);
});
