import { expect, test } from 'vitest';
import { Bot, BotDelegationPolicy } from './bot.ts';
import type { BotDelegationStatus } from './delegation.ts';
import {
  askFirst,
  type BotDelegationGrant,
  BotDelegationGrant as Grant,
  botEdgeRiskLevel,
  effectiveBotEdge,
  foldAskGrantRows,
} from './grant.ts';

const row = (mode: BotDelegationGrant['mode']): BotDelegationGrant => ({
  fromBotId: 'a',
  toBotId: 'b',
  mode,
  createdAt: 1,
  updatedAt: 1,
});

test.each([
  ['a row wins over the list', { askPeers: ['b'], otherPeers: 'always' }, row('deny'), 'deny'],
  ['a row wins over the list', { askPeers: ['b'] }, row('always'), 'always'],
  ['the list wins over the default', { askPeers: ['b'], otherPeers: 'always' }, null, 'ask'],
  ['the default holds for later bots', { askPeers: ['c'], otherPeers: 'always' }, undefined, 'always'],
  ['without anything it asks', {}, null, 'ask'],
])('%s: %j', (_, delegation, grant, edge) => {
  expect(effectiveBotEdge({ delegation: BotDelegationPolicy.parse(delegation) }, 'b', grant)).toBe(edge);
});

test('stored "ask" rows move into their callers, once', () => {
  const ask = (fromBotId: unknown, toBotId: unknown) => ({ fromBotId, toBotId, mode: 'ask' });
  const bots = [{ id: 'a', delegation: { canDelegate: true, askPeers: ['b', 'c'] } }, { id: 'b', kept: 1 }, null, 'x'];
  const grants = [row('deny'), ask('a', 'd'), ask('a', 'b'), ask('b', 'a'), ask('gone', 'a'), ask('a', 7), null];
  const folded = foldAskGrantRows(bots, grants);
  expect(folded).toEqual({
    bots: [
      { id: 'a', delegation: { canDelegate: true, askPeers: ['b', 'c', 'd'] } },
      { id: 'b', kept: 1, delegation: { askPeers: ['a'] } },
      null,
      'x',
    ],
    grants: [row('deny'), ask('a', 7), null],
    changed: true,
  });
  const again = foldAskGrantRows(folded.bots, folded.grants);
  expect(again).toEqual({ ...folded, changed: false });
  expect(Grant.safeParse(ask('a', 'b')).success).toBe(false);
});

test('a peer past the limit still has to be asked about', () => {
  const peers = Array.from({ length: 512 }, (_, index) => `p${index}`);
  const full = BotDelegationPolicy.parse({ askPeers: peers, otherPeers: 'always' });
  expect(askFirst(full, ['p7'])).toEqual(full);
  const delegation = askFirst(full, ['b']);
  const bot = Bot.parse({
    id: 'a',
    name: 'Ana',
    avatar: { glyph: 'bot', accent: 'blue' },
    delegation,
    createdAt: 1,
    updatedAt: 1,
  });
  expect(bot.delegation.askPeers).toEqual(peers);
  expect(effectiveBotEdge(bot, 'b', null)).toBe('ask');
});

test.each<[number | null, BotDelegationStatus, string[]]>([
  [2, 'awaiting_approval', ['Risk: irreversible, or spends money', 'Risk: writes or sends something', 'reading']],
  [1, 'awaiting_approval', ['Risk: reads the user’s own data', 'risk: writes or sends something']],
  [null, 'awaiting_approval', ['Risk: writes or sends something', 'Risk: none']],
  [null, 'awaiting_approval', ['reading']],
  [null, 'submitted', ['Risk: writes or sends something']],
])('risk %s of a request that is %s: %j', (level, status, activity) => {
  expect(botEdgeRiskLevel({ status, activity })).toBe(level);
});
