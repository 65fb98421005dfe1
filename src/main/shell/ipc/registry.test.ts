import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Window } from '../../../runtime/window.ts';
import { aCard, testState } from '../../state/testing.ts';
import { PaneError } from '../../state/core/errors.ts';
import { stateHandlers } from '../../state/handlers.ts';
import { answerWith } from './registry.ts';

const window = { closed: false } as Window;
const log = vi.spyOn(console, 'error');
beforeEach(() => void log.mockReset().mockImplementation(() => {}));

const answer = (handlers: object, channel: string, input?: unknown) =>
  answerWith(handlers as Handlers<any, Window>)(window, channel, input);

test('a wrong request never reaches its handler', async () => {
  const handler = vi.fn<() => void>();
  const handlers = { 'app:snapshot': handler, 'bots:send': handler };
  expect(await answer(handlers, 'app:snapshot', null)).toMatchObject({ ok: false, code: 'BAD_INPUT' });
  expect(await answer(handlers, 'bots:send', { conversationId: 'c', text: ' ' })).toEqual({
    ok: false,
    code: 'BAD_INPUT',
    message: 'bots:send: an empty message has nothing to answer',
  });
  expect(await answer(handlers, 'bots:sned', {})).toMatchObject({ ok: false, code: 'NO_HANDLER' });
  expect(handler).not.toHaveBeenCalled();
  expect(log).not.toHaveBeenCalled();
});

test('a result arrives without undeclared fields; a wrong one is reported without its values', async () => {
  const closed = { 'pane:close': () => ({ closed: true, secret: 'x' }) };
  expect(await answer(closed, 'pane:close', { paneId: 'p' })).toEqual({ ok: true, data: { closed: true } });
  const wrong = { 'pane:close': () => ({ closed: 'hunter2' }) };
  expect(await answer(wrong, 'pane:close', { paneId: 'p' })).toMatchObject({ code: 'BAD_OUTPUT' });
  expect(JSON.stringify(log.mock.calls)).not.toContain('hunter2');
});

test.each([
  [new PaneError('NO_PANE', 'gone'), { code: 'NO_PANE', message: 'gone' }],
  [new Error('no'), { code: 'HANDLER_ERROR', message: 'no' }],
  [
    Object.assign(new Error('ENOSPC: write'), { code: 'ENOSPC' }),
    { code: 'HANDLER_ERROR', message: 'The disk is full: free some space, then try again.' },
  ],
  ['tired', { code: 'HANDLER_ERROR', message: 'tired' }],
])('a handler that fails with %s', async (failure, reply) => {
  const failing = () => {
    throw failure;
  };
  expect(await answer({ 'pane:close': failing }, 'pane:close', { paneId: 'p' })).toEqual({ ok: false, ...reply });
  expect(await answer({ 'pane:close': async () => failing() }, 'pane:close', { paneId: 'p' })).toMatchObject(reply);
});

test('without a window, a dialog answers as if cancelled', async () => {
  const handlers = stateHandlers(testState().state, () => null);
  expect(await answer(handlers, 'workspace:pick')).toEqual({ ok: true, data: null });
});

test.each([
  ['app:snapshot', undefined],
  ['workspace:open', { path: import.meta.dirname }],
])('%s answers with the very cards of the state: the window would get 10,000 copies anew', async (channel, input) => {
  const { state } = testState({ boardCards: [aCard()] });
  const reply = await answer(
    stateHandlers(state, () => null),
    channel,
    input,
  );
  expect(reply).toMatchObject({ ok: true });
  expect((reply as { data: any }).data.boardCards[0]).toBe(state.get().boardCards[0]);
});
