import { expect, test } from 'vitest';
import { WebLoginRequest } from './login.ts';

test('a login request of an earlier version', () => {
  const stored = {
    id: 'r1',
    accountId: 'a1',
    botId: 'b1',
    conversationId: 'c1',
    runId: 'u1',
    status: 'pending',
    createdAt: 1,
    expiresAt: 2,
  };
  expect(WebLoginRequest.parse(stored)).toEqual({
    ...stored,
    kind: 'login',
    delegationId: null,
    reason: '',
    paneId: null,
    resolvedAt: null,
    resolvedBy: null,
    isUnread: false,
  });
});
