import { expect, test } from 'vitest';
import { createClaudeReader, userMessage } from './claude.ts';
import { createCursorReader } from './cursor.ts';
import { withoutServer } from './events.ts';
import { createGrokReader } from './grok.ts';
import { rateLimitFrom } from './rateLimit.ts';

test.each([
  ['429 Too Many Requests, Retry-After: 30', true, 30],
  ['rate_limit: try again in 1.5s', true, 2],
  ['Overloaded', true, null],
  ['request 84291 failed after 12 seconds', false, null],
])('"%s": limited %s, for %s s', (text, limited, retryAfterSec) => {
  expect(rateLimitFrom(text)).toEqual({ limited, retryAfterSec });
});

test.each([
  'mcp__evu-bots__bot_await',
  'mcp_evu-bots_bot_await',
  'evu-bots__bot_await',
  'evu-bots_bot_await',
  'bot_await',
])('%s is bot_await', (tool) => expect(withoutServer(tool, ['evu', 'evu-bots'])).toBe('bot_await'));

test("Claude's text and tokens come once, and each turn costs its share of the process's total", () => {
  const read = createClaudeReader();
  const block = (text: string) => ({
    type: 'assistant',
    message: { id: 'm1', content: [{ type: 'text', text }], usage: { input_tokens: 1000, output_tokens: 1 } },
  });
  const result = (total: number, usage = {}) => ({ type: 'result', total_cost_usd: total, usage });
  const piece = { type: 'stream_event', event: { delta: { type: 'text_delta', text: 'Streamed' } } };
  const end = { type: 'stream_event', event: { type: 'message_delta', usage: { output_tokens: 40 } } };
  const turn = [piece, block('Streamed'), block('Whole'), end, result(1, { input_tokens: 1000, output_tokens: 50 })];
  expect([...turn, result(2.5), result(0.5)].flatMap(read)).toMatchObject([
    { text: 'Streamed' },
    { tokens: { input: 1000, output: 1 } },
    { text: 'Whole' },
    { tokens: { input: 0, output: 39 } },
    { tokens: { input: 0, output: 10 } },
    { costUsd: 1 },
    { costUsd: 1.5 },
    { costUsd: 0.5 },
  ]);
  const retry = { type: 'system', subtype: 'api_retry', retry_delay_ms: 4213, error_status: 429 };
  expect(read(retry)).toEqual([{ kind: 'retry', afterSec: 4.213 }]);
  const refused = { type: 'result', subtype: 'success', is_error: true, result: 'Slow down', api_error_status: 429 };
  expect(read(refused)).toMatchObject([{ failure: 'Slow down (429)' }]);
  const loggedOut = { type: 'result', is_error: true, result: 'Not logged in · Please run /login' };
  const expired = { ...loggedOut, result: 'API Error: 401 Your token has expired.', api_error_status: 401 };
  for (const refusal of [loggedOut, expired])
    expect(read(refusal)).toMatchObject([{ failure: expect.stringMatching(/run \/login in a pane/) }]);
  const wrongKey = { ...expired, result: 'Invalid API key · Fix external API key' };
  expect(read(wrongKey)).toMatchObject([{ failure: 'Invalid API key · Fix external API key (401)' }]);
});

test('a message that begins with a slash is no command', () => {
  expect(JSON.parse(userMessage('/clear')).message.content).toEqual([{ type: 'text', text: ' /clear' }]);
});

test('Grok and Cursor fail with their own reason', () => {
  const grok = [
    { type: 'usage', usage: { input_tokens: 15 } },
    { type: 'error', message: 'No credit' },
    { type: 'end', stopReason: 'error', usage: { input_tokens: 20 } },
  ];
  expect(grok.flatMap(createGrokReader()).slice(-2)).toMatchObject([
    { tokens: { input: 5 } },
    { failure: 'No credit' },
  ]);
  expect(createCursorReader()({ type: 'result', subtype: 'odd' })).toMatchObject([
    { failure: 'The turn failed (odd).' },
  ]);
});
