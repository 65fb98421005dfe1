import { CHANNELS } from '@halvek/shared/ipc/channels/index';
import type { IpcReply } from '@halvek/shared/ipc/reply';
import { expect, test, vi } from 'vitest';
import { createEvu } from './createEvu.ts';

/** A bridge whose requests are recorded as they would travel: as JSON, which drops what is undefined. */
const record = (reply: IpcReply = { ok: true, data: null }) => {
  const requests: [channel: string, input?: unknown][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const evu = createEvu({
    call: async (...request) => {
      requests.push(JSON.parse(JSON.stringify(request.filter((part) => part !== undefined))));
      return reply;
    },
    on: (channel, listener) => {
      listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener));
      return () => listeners.get(channel)!.delete(listener);
    },
  });
  const push = (channel: string, payload?: unknown) => listeners.get(channel)?.forEach((listener) => listener(payload));
  return { evu, requests, listeners, push };
};

test('every request and every push has its method', () => {
  const { evu, requests, listeners } = record();
  const { window, ...groups } = evu;
  for (const group of Object.values(groups)) {
    if (typeof group !== 'object') continue;
    for (const [name, method] of Object.entries(group)) (method as (...input: unknown[]) => void)(name, {}, {}, true);
  }
  window.onState(() => {});
  evu.onVoiceAnnounce(() => {});

  expect(requests).toHaveLength(Object.keys(CHANNELS).length + 1); // two methods open pages of ours
  expect(new Set(requests.map(([channel]) => channel))).toEqual(new Set(Object.keys(CHANNELS)));
  expect([...listeners.keys()]).toHaveLength(24);
  for (const [channel, ...input] of requests) {
    const takesNothing = CHANNELS[channel as keyof typeof CHANNELS].input.safeParse(undefined).success;
    expect([channel, input.length]).toEqual([channel, takesNothing ? 0 : 1]);
  }
});

test.each<[what: string, ask: (evu: ReturnType<typeof createEvu>) => unknown, channel: string, input?: unknown]>([
  [
    'all ids in order',
    ({ bots }) => bots.setGrant('a', 'b', 'deny'),
    'bots:grantSet',
    { fromBotId: 'a', toBotId: 'b', mode: 'deny' },
  ],
  [
    'no attachments',
    ({ bots }) => bots.send('c', 'Hi'),
    'bots:send',
    { conversationId: 'c', text: 'Hi', attachmentIds: [] },
  ],
  ['an empty record', ({ bots }) => bots.taughtSkills(), 'bots:taughtSkills', {}],
  ['no bot', ({ bots }) => bots.conversations(), 'bots:conversations', {}],
  ['an empty id', ({ bots }) => bots.teachRecording(''), 'bots:teachRecording', {}],
  ['no filter', ({ webSessions }) => webSessions.loginRequests(), 'web:loginRequests', {}],
  [
    'an empty purpose',
    ({ voice }) => voice.transcribe('AA', 'audio/webm', ''),
    'voice:transcribe',
    { data: 'AA', mimeType: 'audio/webm' },
  ],
  [
    'the hash first',
    ({ projectMemory }) => projectMemory.readAt('1a2b', 'w'),
    'projectMemory:readAt',
    { workspaceId: 'w', hash: '1a2b' },
  ],
  [
    'the mission last',
    ({ attachment }) => attachment.saveData('a.png', 'AA', 'm'),
    'attachment:saveData',
    { missionId: 'm', name: 'a.png', data: 'AA' },
  ],
  [
    'a flat rectangle',
    ({ browser }) => browser.setBounds('p', new DOMRect(1, 2, 3, 4), true),
    'browser:bounds',
    { paneId: 'p', x: 1, y: 2, width: 3, height: 4, visible: true },
  ],
  ['our download page', ({ update }) => update.openDownload(), 'update:openPage', { page: 'download' }],
  ['our release notes', ({ update }) => update.openReleaseNotes(), 'update:openPage', { page: 'release-notes' }],
])('a method builds the input from its parameters: %s', (_, ask, channel, input) => {
  const { evu, requests } = record();
  ask(evu);
  expect(requests).toEqual([[channel, input]]);
  expect(CHANNELS[channel as keyof typeof CHANNELS].input.safeParse(input).error).toBeUndefined();
});

test('a refused request fails with its code in front of the message', async () => {
  const { evu } = record({ ok: false, code: 'bots/busy', message: 'It is still answering.' });
  await expect(evu.bots.send('c', 'Hi')).rejects.toThrow(/^\[bots\/busy\] It is still answering\.$/);
});

test('each subscription hears every push and ends alone, whatever the others do', () => {
  const { evu, push } = record();
  const reported = vi.spyOn(console, 'error').mockImplementation(() => {});
  const listener = vi.fn<(announcement: unknown) => void>();
  evu.onVoiceAnnounce(() => {
    throw new Error('Broken listener');
  });
  const leave = evu.onVoiceAnnounce(listener);
  evu.events.onVoiceAnnounce(listener);
  push('voice:announce', 'first');
  leave();
  leave();
  push('voice:announce', 'second');
  expect(listener.mock.calls).toEqual([['first'], ['first'], ['second']]);
  expect(reported).toHaveBeenCalledTimes(2);
});
