import type { BotEdgeMode } from '@halvek/shared/domain/bot/grant';
import { expect, test } from 'vitest';
import { aBot } from '../../fakeBridge/sampleBots.ts';
import { copyName } from '../gallery/templates.ts';
import { type BotDraft, edgeChanges, initialDraft, storedEdges } from './draft.ts';

const atlas = aBot('Atlas', { delegation: { canDelegate: true } });
const lead = aBot('Lead', { delegation: { canDelegate: true, delegable: false, otherPeers: 'always' } });
const roster = {
  bots: [atlas, aBot('Iris'), aBot('Juno'), lead],
  botGrants: [{ fromBotId: 'atlas', toBotId: 'iris', mode: 'always' as const, createdAt: 0, updatedAt: 0 }],
};

test.each<[string, Partial<BotDraft>, [string, string, BotEdgeMode | null][]]>([
  ['nothing changed', {}, []],
  ['"never"', { edges: { juno: 'deny' } }, [['atlas', 'juno', 'deny']]],
  ['back to the default', { edges: { iris: 'ask', juno: 'ask' } }, [['atlas', 'iris', null]]],
  ['"ask" where the default is "always"', { edges: { iris: 'ask' }, otherPeers: 'always' }, [['atlas', 'iris', 'ask']]],
  ['a bot that no longer asks anybody', { edges: { juno: 'deny' }, canDelegate: false }, []],
  ['who may ask it, by their own default', { incoming: { lead: 'ask' } }, [['lead', 'atlas', 'ask']]],
])('the edges to save: %s', (_, fields, expected) => {
  const draft = { ...initialDraft(atlas, storedEdges('atlas', roster)), ...fields };
  expect(edgeChanges('atlas', draft, roster).map(({ from, to, mode }) => [from, to, mode])).toEqual(expected);
});

test('a copy gets a free name, also of a bot with the longest one', () => {
  expect(copyName('Iris', ['Iris', 'iris 2'])).toBe('Iris 3');
  expect(copyName('x'.repeat(60), ['x'.repeat(60)])).toBe(`${'x'.repeat(58)} 2`);
});
