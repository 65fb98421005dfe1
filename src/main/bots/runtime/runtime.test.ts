import type { LocalMcpServer } from '@halvek/adapters/mcp';
import { BotToolPolicy } from '@halvek/shared/domain/bot/bot';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scriptFromEnv } from '../create.ts';
import { testBots } from '../testing.ts';
import { toolSurfaceFromEnv } from './toolSurface.ts';

const settled = () => new Promise(setImmediate);

test('callers that wait give their seats to their peers, and no seat is lost', async () => {
  const { hire, service } = testBots();
  const callers = ['A', 'B', 'C'].map((name) => hire(name));
  const peer = hire('Peer');
  const turns = await Promise.all(callers.map((bot) => bot.begin()));
  const tasks = await Promise.all(callers.map((bot) => bot.ask(peer)));
  await settled();
  expect(peer.hasTurn()).toBe(false);

  // Each waits twice at once; the last one's turn ends while it still waits.
  const waits = callers.flatMap((bot, at) => [1, 2].map(() => bot.call('await', { taskIds: [tasks[at]] })));
  turns[2]!.end();
  for (const _ of tasks) {
    const { taskId, end } = await peer.nextTurn();
    await peer.call('task_complete', { taskId, summary: 'Here' });
    end();
  }
  await Promise.all(waits);
  for (const { end } of turns) end();
  await Promise.all(turns.map(({ runId }) => service.runEnding(runId)));

  const [first] = await Promise.all(callers.map((bot) => bot.begin()));
  peer.send('Me too');
  await settled();
  expect(peer.hasTurn()).toBe(false);
  first!.end();
  await peer.nextTurn();
  expect([...callers, peer].flatMap((bot) => bot.sessions()).filter(({ cli }) => cli.isAlive)).toHaveLength(3);
});

test('stopping one task of a bot does not fail the next, which runs as the bot is by then', async () => {
  const { hire, service, row, state } = testBots();
  const [ada, bob] = [hire('Ada'), hire('Bob')];
  await ada.begin();
  const [first, second] = [await ada.ask(bob), await ada.ask(bob)];
  await bob.nextTurn();
  expect(row(second).queuePosition).toBe(1);

  state.bots.updateBot(bob.id, { persona: 'Terse' });
  service.router.cancelDelegation(first);
  expect((await bob.nextTurn()).taskId).toBe(second);
  expect(row(second)).toMatchObject({ status: 'working', queuePosition: null, model: 'haiku' });
  expect(bob.sessions().at(-1)!.bot.persona).toBe('Terse');
});

test('a CLI stays warm until its bot or its servers change, or it has been idle for long', async () => {
  let server: LocalMcpServer | null = null;
  const { hire, service, state } = testBots({ desktopServer: () => server });
  const ada = hire('Ada');
  const chat = async () => {
    const turn = await ada.begin();
    turn.end();
    await service.runEnding(turn.runId);
    return turn.text;
  };
  await chat();
  state.bots.updateBot(ada.id, { description: 'New words' });
  expect(await chat()).toBe('Hello');
  state.bots.updateBot(ada.id, { persona: 'Terse' });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  expect(await chat()).toContain('you: ok');
  server = { command: 'relay', args: [], env: {} };
  expect(await chat()).toContain('you: ok');
  expect(ada.sessions().map(({ cli }) => cli.isAlive)).toEqual([false, false, true]);
  vi.advanceTimersByTime(15 * 60_000);
  expect(ada.sessions()[2]!.cli.isAlive).toBe(false);
});

test('silence ends a turn, but not while it waits for a peer', async () => {
  vi.stubEnv('EVU_BOTS_INACTIVITY_MS', '60000');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { hire, service, row } = testBots();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const [ada, bob] = [hire('Ada', { delegation: { canDelegate: true } }), hire('Bob')];
  const { runId } = await ada.begin();
  const taskId = await ada.ask(bob, { deadlineMs: 100_000 });
  const waiting = ada.call('await', { taskIds: [taskId], timeoutMs: 600_000 });
  await vi.advanceTimersByTimeAsync(100_000);
  expect((await waiting).tasks).toMatchObject([{ status: 'expired' }]);
  expect(row(taskId).error!.message).toBe('nobody answered the request to let Ada ask Bob');
  await vi.advanceTimersByTimeAsync(59_000);
  expect(service.activeRuns()).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1000);
  expect((await service.runEnding(runId)).errorMessage).toBe('The bot went silent: no activity for 1 min.');
});

const server = { command: 'relay', args: [], env: {} };
const SERVERS = { webServer: () => null, mediaServer: () => server, desktopServer: () => server };
const STUB = {
  EVU_BOTS_TOOL_SURFACE: ' Stub',
  EVU_BOTS_STUB_MCP: '{"site":{"command":"x"}}',
  EVU_BOTS_STUB_TOOLS: 'a, b',
};

test.each([
  [{}, {}, '', 'WebSearch WebFetch', ''],
  [{}, { web: true, desktop: true }, '', '', 'evu-desktop'],
  [
    {},
    { allow: ['Bash', 'WebFetch', 'Read'], deny: ['Read'], canGenerateImages: true },
    'WebFetch',
    'Read WebSearch',
    'evu-media',
  ],
  [STUB, { web: true, desktop: true }, 'a b', 'WebSearch WebFetch', 'site'],
])('with %j, a bot with %j may use "%s", not "%s", and gets "%s"', (env, policy, allowed, denied, servers) => {
  const surface = toolSurfaceFromEnv(env, SERVERS)({ tools: BotToolPolicy.parse(policy) } as never);
  expect(surface.denied).toContain('Bash');
  const told = [surface.allowed, surface.denied.slice(7), Object.keys(surface.servers)];
  expect(told.map((names) => names.join(' '))).toEqual([allowed, denied, servers]);
});

test.each([
  [{ EVU_BOTS_RUNTIME: ' Fake ' }, 'EVU_BOTS_RUNTIME=Fake needs'],
  [{ EVU_BOTS_RUNTIME: 'mock' }, 'is not a bot runtime'],
  [{ EVU_BOTS_SCRIPT: 'demo.json' }, 'the REAL claude CLI'],
  [{ EVU_BOTS_TOOL_SURFACE: 'mock' }, 'is not a tool surface'],
  [{ EVU_BOTS_STUB_TOOLS: 'a' }, 'the REAL tool surface'],
  [{ ...STUB, EVU_BOTS_STUB_MCP: '[]' }, 'must be an object'],
])('%j is refused rather than run for real', (env, message) => {
  expect(() => [scriptFromEnv(env), toolSurfaceFromEnv(env, SERVERS)]).toThrow(message);
});
