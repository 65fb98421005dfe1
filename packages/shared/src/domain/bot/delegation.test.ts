import { expect, test } from 'vitest';
import { BotDelegation, BotDelegationResult } from './delegation.ts';

test('a delegation of an earlier version gets the defaults of its newer fields', () => {
  const stored = {
    id: 'd1',
    rootMessageId: 'm1',
    conversationId: 'c1',
    fromBotId: 'b1',
    toBotId: 'b2',
    hopNumber: 1,
    status: 'working',
    request: { objective: 'find a room' },
    createdAt: 1,
    updatedAt: 2,
    ttlMs: 1000,
  };
  expect(BotDelegation.parse(stored)).toEqual({
    ...stored,
    calleeConversationId: null,
    parentDelegationId: null,
    chain: [],
    depth: 0,
    why: '',
    model: null,
    candidates: [],
    queuePosition: null,
    request: { objective: 'find a room', context: '', expectedOutput: '', constraints: [] },
    clarifications: [],
    result: null,
    error: null,
    activity: [],
    usage: null,
    startedAt: null,
    finishedAt: null,
    isUnread: false,
  });
  expect(BotDelegation.safeParse({ ...stored, hopNumber: 0 }).success).toBe(false);
});

test('one unsafe address refuses the whole answer', () => {
  const card = { id: '1', title: '', linkUrl: 'http://a.b' };
  expect(BotDelegationResult.safeParse({ summary: '', cards: [card] }).error?.issues).toMatchObject([
    { path: ['cards', 0, 'linkUrl'], message: 'must be an https address' },
  ]);
  expect(BotDelegationResult.parse({ summary: '', data: [1] }).data).toEqual([1]);
});
