import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { OneShotSession } from './oneShotSession.ts';

/** Ends each resumed turn with a complaint about the session, and counts its processes. */
const CLI = `
  const [count, does, resumed] = process.argv.slice(1);
  require('node:fs').appendFileSync(count, 'x');
  if (resumed && does) console.log(JSON.stringify({ name: does }));
  else if (!resumed) console.log(JSON.stringify({ id: 's1', answer: 'ok' }));
  if (resumed) (console.error('Error: your session has expired'), (process.exitCode = 1));
`;

test.each([
  ['nothing', '', 5, 'complete'],
  ['an order', 'order', 3, 'error'],
])('a turn whose session is gone begins anew only before it has done anything: %s', async (_, does, runs, status) => {
  const folder = mkdtempSync(join(tmpdir(), 'one-shot-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const count = join(folder, 'count');
  const session = new OneShotSession({
    program: { file: process.execPath, args: ['-e', CLI, count] },
    servers: [],
    plan: {
      kind: 'oneshot',
      label: 'Fake',
      command: 'fake',
      cwd: folder,
      env: process.env,
      configDir: join(folder, 'config'),
      turn: (sessionId) => ({ args: [does, sessionId ?? ''], stdinText: null }),
      sessionIdOf: ({ id }) => (typeof id === 'string' ? id : null),
      createReader:
        () =>
        ({ name, answer }) =>
          typeof name === 'string'
            ? [{ kind: 'tool', name, input: {} }]
            : [{ kind: 'result', failure: null, text: String(answer) }],
    },
  });
  const ask = () =>
    session.run({
      text: () => 'Order it',
      signal: new AbortController().signal,
      silenceMs: 60_000,
      onDelta: () => {},
      onToolUse: () => {},
      onSpent: () => {},
    });
  expect(await ask()).toEqual({ status: 'complete' });
  expect((await ask()).status).toBe(status);
  expect(await ask()).toEqual({ status: 'complete' }); // in either case the next one leaves that session alone
  expect(readFileSync(count, 'utf8')).toHaveLength(runs);
  session.stop();
  await session.closed;
});
