import { expect, test } from 'vitest';
import { BotConversation, BotMessage } from './conversation.ts';

const id = '11111111-1111-4111-8111-111111111111';
const stored = { id: 'm1', conversationId: 'c1', botId: 'b1', role: 'user', text: 'hi', runId: 'm1', createdAt: 1 };
const file = { id, kind: 'file', name: 'a.txt', mimeType: 'text/plain', bytes: 3 };

test('a conversation of an earlier version has no title, no messages and no files yet', () => {
  const header = { id: 'c1', botId: 'b1', createdAt: 1, updatedAt: 2 };
  expect(BotConversation.parse(header)).toEqual({
    ...header,
    title: '',
    messageCount: 0,
    lastMessageAt: null,
    draftAttachments: [],
  });
});

test('a message of an earlier version gets the defaults of its newer fields', () => {
  expect(BotMessage.parse(stored)).toEqual({
    ...stored,
    images: [],
    status: 'complete',
    delegationIds: [],
    inboundDelegationId: null,
    usage: null,
    errorCode: null,
    retryAfterSec: null,
  });
});

test.each([
  ['ten files', Array(10).fill(file), 10],
  ['eleven files', Array(11).fill(file), undefined],
  ['an unknown kind', [{ ...file, kind: 'video' }], undefined],
  ['null', null, undefined],
])('a message stays readable with %s attached', (_, attachments, kept) => {
  expect(BotMessage.parse({ ...stored, attachments }).attachments?.length).toBe(kept);
});

test('a message is refused for its text or an image', () => {
  const image = { id, mimeType: 'image/png', width: 1, height: 1 };
  const isMessage = (fields: object) => BotMessage.safeParse({ ...stored, ...fields }).success;
  expect([isMessage({ text: 'x'.repeat(100_000) }), isMessage({ text: 'x'.repeat(100_001) })]).toEqual([true, false]);
  expect([isMessage({ images: [image] }), isMessage({ images: [{ ...image, width: 0 }] })]).toEqual([true, false]);
});
