import { expect, test } from 'vitest';
import { RemotePairingView } from '../remote.ts';
import type { Broadcast } from '../pushes.ts';
import { CHANNELS, type Call, type ChannelName, type Handlers } from './index.ts';

const context = {
  locale: 'en',
  screen: 'home',
  cockpitTab: 'board',
  activeWorkspaceId: null,
  activeMissionId: null,
  workspaces: [],
  missions: [],
  squads: [],
};

test.each<[ChannelName, input: unknown, message?: string]>([
  ['app:snapshot', null],
  ['app:snapshot', {}],
  ['app:cliLogin', { adapter: 'shell', workspaceId: 'w' }],
  ['bots:messages', { conversationId: 'c', limit: 201 }],
  ['bots:send', { conversationId: 'c', text: ' \n' }, 'an empty message has nothing to answer'],
  ['bots:taughtSkills', undefined],
  ['board:card:attachFile', { cardId: 'c', sourcePath: 'a'.repeat(4097) }],
  ['browser:navigate', { paneId: 'p', url: '  ' }],
  ['evolution:reject', { candidateId: 'c', reason: '  ' }],
  ['halvek:interpret', { transcript: '', context }],
  ['halvek:realtimeAudio', { data: 'a'.repeat(1024 * 1024 + 1) }, 'audio chunk above the size limit'],
  ['mission:sendMessage', { missionId: 'm', text: '' }],
  ['mission:setBudget', { missionId: 'm', maxUsd: 0 }],
  ['pane:resize', { paneId: 'p', cols: 0, rows: 24 }],
  ['remote:devices:revoke', { mobileDeviceId: '' }],
  ['settings:set', { locale: 'fr' }],
  ['update:openPage', { page: 'https://example.com' }],
  ['workspace:setAppUrl', { workspaceId: 'w', appUrl: 'a'.repeat(2049) }],
])('%s refuses %j', (channel, input, message = '') => {
  const [issue] = CHANNELS[channel].input.safeParse(input).error!.issues;
  expect(issue!.message).toContain(message);
});

test.each<[ChannelName, input: unknown, parsed: unknown]>([
  ['app:snapshot', undefined, undefined],
  [
    'bots:send',
    { conversationId: 'c', text: '', attachmentIds: ['a'] },
    { conversationId: 'c', text: '', attachmentIds: ['a'] },
  ],
  ['contextEngine:search', { text: 'login' }, { text: 'login', limit: 10, maxCharsPerHit: 600, includeStale: false }],
  ['evolution:settingsSet', {}, {}],
  ['mission:setBudget', { missionId: 'm', maxUsd: null, other: 1 }, { missionId: 'm', maxUsd: null }],
  ['workspace:setAppUrl', { workspaceId: 'w', appUrl: '   ' }, { workspaceId: 'w', appUrl: '' }],
])('%s takes %j', (channel, input, parsed) => {
  expect(CHANNELS[channel].input.parse(input)).toEqual(parsed);
});

test('a pairing view lets nothing through but what the person may see', () => {
  const view = {
    qrSvg: '<svg/>',
    code: '012345',
    codeRotatesAt: 1,
    pairingExpiresAt: 2,
    deviceName: 'Desk',
    fingerprint: 'ABCD-EF23-GHIJ-7777',
  };
  expect(RemotePairingView.safeParse(view).success).toBe(true);
  expect(RemotePairingView.safeParse({ ...view, pairingSecret: 'x' }).success).toBe(false);
});

/** Never run: each marked line must stay an error, or a mistake in a handler, request or push would pass unseen. */
export const mistakes = (call: Call, push: Broadcast) => {
  // @ts-expect-error: a missing handler
  const missing: Handlers<'pane:close' | 'pane:write'> = { 'pane:close': () => ({ closed: true }) };
  // @ts-expect-error: a wrong result
  const wrong: Handlers<'voice:transcribe'> = { 'voice:transcribe': () => ({ text: 1 }) };
  // @ts-expect-error: an unknown request
  void call('pane:open');
  // @ts-expect-error: an input left out
  void call('pane:close');
  // @ts-expect-error: an input where none is taken
  void call('app:snapshot', null);
  // @ts-expect-error: a misspelt field
  void call('pane:close', { pane: 'p' });
  // @ts-expect-error: a misspelt push
  push('state:patch', { pane: [] });
  return [missing, wrong];
};
