import { expect, test } from 'vitest';
import type { Window } from '../../runtime/window.ts';
import { testState } from '../state/testing.ts';
import { phoneHandlers } from './handlers.ts';

const window = {} as Window;

const answering = (linkInUse: () => Promise<null>) => {
  const made = testState();
  const link = () => Promise.reject(new Error('It was woken'));
  return { ...made, handlers: phoneHandlers({ state: made.state, getWindow: () => window, link, linkInUse }) };
};

test('only a pairing from the main window wakes the link', async () => {
  const { handlers, pushed } = answering(async () => null);
  await handlers['remote:pairing:cancel'](undefined, window);
  await handlers['remote:setAllowPaneControl']({ allow: true }, window);
  expect(pushed('remote:changed')).toMatchObject([{ status: { connection: 'offline', allowPaneControl: true } }]);
  await expect(handlers['remote:pairing:start'](undefined, {} as Window)).rejects.toMatchObject({
    code: 'PAIRING_NOT_ALLOWED',
  });
  await expect(handlers['remote:pairing:start'](undefined, window)).rejects.toThrow('It was woken');
});

test('a vault that cannot be read shows as an error of the connection', async () => {
  const { handlers } = answering(() => Promise.reject(new Error('Locked')));
  expect(await handlers['remote:status'](undefined, window)).toMatchObject({ connection: 'error', reason: 'Locked' });
  expect(await handlers['remote:devices:list'](undefined, window)).toEqual([]);
});
