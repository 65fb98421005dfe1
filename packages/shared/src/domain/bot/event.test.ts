import { expect, test } from 'vitest';
import { BotEvent } from './event.ts';

test('an event is told by its type', () => {
  const event = { type: 'message.updated', conversationId: 'c1', messageId: 'm1', status: 'error', at: 1 };
  expect(BotEvent.parse(event)).toEqual({ ...event, usage: null, errorCode: null, retryAfterSec: null });
  expect(BotEvent.safeParse({ ...event, type: 'message.lost' }).success).toBe(false);
  expect(BotEvent.safeParse({ type: 'taught.updated' }).success).toBe(false);
});
