import { expect, test } from 'vitest';
import { allowedFor } from './access.ts';

const callers = {
  maestro: { caller: 'maestro', paneId: null, server: null },
  pilot: { caller: 'pilot', paneId: 'p', server: null },
  halvek: { caller: 'halvek', paneId: 'p', server: null }, // a pane id changes nothing for the assistant, nor for bots
  bot: { caller: 'bot', paneId: 'p', server: null },
  webBot: { caller: 'bot', paneId: null, server: 'evu-web' },
} as const;

test.each([
  [{}, ['maestro']],
  [{ halvek: true }, ['maestro', 'halvek']],
  [{ callers: 'both' }, ['maestro', 'pilot']],
  [{ callers: 'both', halvek: true }, ['maestro', 'pilot', 'halvek']],
  [{ callers: 'both', bot: true, server: 'evu-web' }, ['maestro', 'pilot', 'webBot']],
  [{ callers: 'pilot' }, ['pilot']],
  [{ callers: 'halvek', halvek: true }, ['halvek']],
  [{ callers: 'bot', bot: true, halvek: true }, ['bot']],
  [{ callers: 'bot', bot: true, server: 'evu-web' }, ['webBot']],
] as const)('%o is for %j', (tool, expected) => {
  expect(Object.entries(callers).flatMap(([name, caller]) => (allowedFor(tool, caller) ? [name] : []))).toEqual(
    expected,
  );
});
