import { expect, test } from 'vitest';
import { aMission, aWorkspace, testState } from '../testing.ts';
import { announcementText } from './announcementText.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

const api = aMission({ name: 'API', status: 'running' });
const other = aMission({ id: 'm2', status: 'paused' });

test.each([
  ['the only live mission, in view', api, [api], 'w1', 'Done.'],
  ['another live mission', api, [api, other], 'w1', 'Missão API: Done.'],
  ['another one that is archived or over', api, [api, { ...other, archived: true }, aMission()], 'w1', 'Done.'],
  ['a workspace out of view', api, [api], 'w2', 'Missão API: Done.'],
  ['no mission', undefined, [api, other], 'w2', 'Done.'],
])('%s', (_what, mission, missions, activeWorkspaceId, expected) => {
  expect(announcementText('Done.', mission, missions, activeWorkspaceId)).toBe(expected);
});

test('a text that the speech service would refuse is cut, its prefix counted', () => {
  expect(announcementText('x'.repeat(1200), undefined, [], null)).toHaveLength(1200);
  const cut = announcementText('x'.repeat(1200), api, [api, other], 'w1');
  expect([cut.length, cut.slice(0, 13), cut.at(-1)]).toEqual([1200, 'Missão API: x', '…']);
});

test('nothing speaks while the voice is off, but notices are written', () => {
  const { state, snapshot, pushed } = testState({ workspaces: [aWorkspace()], missions: [aMission()] });
  snapshot.settings.maestroVoiceEnabled = false;
  state.announceVoice('m1', 'Hello', 'info');
  state.notify('Hello', 'warn', { missionId: 'm1', cardId: 'card1' });
  expect(pushed('voice:announce')).toEqual([]);
  expect(pushed('user:notify')).toEqual([{ message: 'Hello', level: 'warn', missionId: 'm1', cardId: 'card1' }]);

  snapshot.settings.maestroVoiceEnabled = true;
  state.announceVoice('gone', 'Hello', 'error');
  state.announceVoice('m1', 'Hello', 'final');
  expect(pushed('voice:announce')).toMatchObject([
    { missionId: 'gone', missionName: null, workspaceName: null, text: 'Hello' },
    { missionId: 'm1', missionName: 'Mission', workspaceName: 'project', level: 'final' },
  ]);
});
