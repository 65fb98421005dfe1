import { expect, test } from 'vitest';
import { dropFolder } from '../state/board/evidence.ts';
import { aCard, aPane } from '../state/testing.ts';
import { evidenceOwner } from './evidenceOwner.ts';

const pane = (id: string, missionId: string | null = 'm1') => aPane({ id, label: `pane-${id}`, missionId });
const card = (id: string, assigneePaneId: string | null, fields = {}) => aCard({ id, assigneePaneId, ...fields });
const own = (label: string, cardId: string) => `${dropFolder(label, cardId).replace('.evu/evidence/', '')}/test.log`;

const [a, b] = [pane('a'), pane('b')];
const [one, two] = [card('11111111-1111', 'a'), card('22222222-2222', 'b')];

test.each([
  ['in the folder of its card', own('pane-a', one.id), [a, b], [one, two], [[one.id], 'pane-a']],
  ['in there, when its maker has left', own('pane-c', two.id), [a, b], [one, two], [[two.id], 'pane-c']],
  ['in a folder that speaks for the user', own('user', two.id), [a, b], [one, two], 'm1'],
  [
    'in the folder of another mission',
    own('pane-x', 'foreign'),
    [a],
    [card('foreign', 'x', { missionId: 'm2' })],
    null,
  ],
  ['beside one that works alone', 'test.log', [a, b], [one, card('3', 'a')], [[one.id, '3'], 'pane-a']],
  ['beside two with a card each', 'login/test.log', [a, b], [one, two], 'm1'],
  ['beside a developer and its reviewer', 'test.log', [a, b], [card('3', 'b', { previousAssigneePaneId: 'a' })], 'm1'],
  ['beside one whose card nobody has', 'test.log', [a], [card('3', null, { previousAssigneePaneId: 'a' })], 'm1'],
  ['before there is a card', 'test.log', [a, b], [], null],
  ['beside two missions', 'test.log', [a, pane('x', 'm2')], [one, card('3', 'x', { missionId: 'm2' })], null],
])('a file %s', (_where, name, panes, cards, expected) => {
  const owner = evidenceOwner(name, panes, cards);
  const seen = owner && ('missionId' in owner ? owner.missionId : [owner.cards.map(({ id }) => id), owner.actor]);
  expect(seen).toEqual(expected);
});
