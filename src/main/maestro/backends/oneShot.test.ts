import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { MaestroTurnState } from '../contract.ts';
import { startOneShot, type OneShotSpec } from './oneShot.ts';
import { scratch } from './scratchCli.ts';
import { CONTINUE_NUDGE } from './turnEnds.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

/** Each argument is a word: "tool" calls a tool, "wait" goes on once it may, "fail" and "hang" do so, "busy" fails until it may go on. */
const CLI = `
  log(args);
  const says = (word) => args.includes(word);
  if (!says('nameless')) print({ session: 's1' });
  if (says('tool')) print({ type: 'tool_use' });
  while (says('wait') && !existsSync('go')) await new Promise((later) => setTimeout(later, 10));
  if (says('hang')) setTimeout(() => {}, 60_000);
  if (says('fail')) process.exitCode = 2;
  if (process.env.BUSY || (args.join().includes('busy') && !existsSync('go'))) process.exitCode = 247;`;

const WORKING: MaestroTurnState = { awaitingUser: false, livePanes: true, openWork: true };
const WAITING: MaestroTurnState = { awaitingUser: true, livePanes: false, openWork: true };

const play = (args: string[], turns: MaestroTurnState[], changes: Partial<OneShotSpec> = {}) => {
  const { install, logged, workspace } = scratch();
  install('cli', CLI);
  let output = '';
  const stalled = vi.fn<() => void>();
  const rests = vi.fn<() => void>();
  const news: string[] = [];
  const run = startOneShot({
    label: 'Codex',
    command: { file: 'cli', args: [] },
    cwd: workspace,
    env: process.env,
    args,
    stdinText: null,
    sessionIdOf: ({ session }) => (typeof session === 'string' ? session : null),
    resume: (id, text) => ({ args: ['resume', id, text], stdinText: null }),
    onOutput: (text) => (output += text),
    keepAlive: {
      turnEnded: () => turns.shift() ?? WAITING,
      news: () => news.shift() ?? null,
      rests,
      goesOn() {},
      stalled,
    },
    ...changes,
  });
  const shows = (text: string) => expect.poll(() => output).toContain(text);
  const goOn = () => writeFileSync(join(workspace, 'go'), '');
  return { run, logged, stalled, rests, news, shows, goOn, output: () => output };
};

const MARKER = '[USER MESSAGE DURING MISSION]';

test('an idle maestro is told to go on three times, and a message wakes it', async () => {
  const { run, logged, stalled, shows } = play(['begin'], Array(4).fill(WORKING));
  await shows('maestro Codex encerrou 4 turnos seguidos sem nenhuma ação');
  const nudge = ['resume', 's1', CONTINUE_NUDGE];
  expect(logged()).toEqual([['begin'], nudge, nudge, nudge]);
  expect(stalled).toHaveBeenCalledOnce();

  expect(run.send('Go')).toBe(true);
  await shows('aguardando a resposta do usuário');
  expect(logged().at(-1)).toEqual(['resume', 's1', `${MARKER} Go`]);
  run.endInput();
  expect((await run.done).code).toBe(0);
  expect(run.send('Late')).toBe(false);
});

test('while agents work and the user is asked, only news begins another turn', async () => {
  const { run, logged, rests, news, shows } = play(['tool'], [{ ...WORKING, awaitingUser: true }]);
  await shows('aguardando a resposta do usuário');
  expect(rests).toHaveBeenCalledOnce();
  run.heed();
  news.push('A pane rests', 'A report');
  run.heed(); // the second one comes up at the end of the turn that the first has begun
  await expect.poll(logged).toEqual([['tool'], ['resume', 's1', 'A pane rests'], ['resume', 's1', 'A report']]);
  run.stop();
  await run.done;
});

test('messages of one turn arrive together after it', async () => {
  const { run, logged, shows, goOn } = play(['wait'], []);
  await shows('session');
  run.send('One');
  run.send('Two');
  goOn();
  await shows('aguardando');
  expect(logged()[1]).toEqual(['resume', 's1', `${MARKER} One\n\n${MARKER} Two`]);
  run.stop(); // nothing runs
  expect((await run.done).code).toBe(0);
});

test('what a tool has handed over is not told again after the turn', async () => {
  const { run, logged, shows, goOn } = play(['wait'], []);
  await shows('session');
  expect(run.hasUnheard()).toBe(false);
  run.send('Stop');
  expect([run.hasUnheard(), run.takeUnheard(), run.hasUnheard()]).toEqual([true, ['Stop'], false]);
  goOn();
  await shows('aguardando');
  expect(logged()).toHaveLength(1);
  run.endInput();
});

test.each<[string, string[], boolean, number]>([
  ['fails', ['wait', 'fail'], false, 2],
  ['is stopped', ['hang'], true, 143],
  ['has no session', ['wait', 'nameless'], false, 0],
])('a message that can no longer arrive is reported: the CLI %s', async (_, args, stops, code) => {
  const { run, logged, output, goOn } = play(args, [WORKING]);
  await expect.poll(logged).toHaveLength(1);
  run.send('Hello');
  if (stops) run.stop();
  else goOn();
  expect((await run.done).code).toBe(code);
  expect(output()).toContain('"warn","text":"mensagem do usuário não entregue — o maestro Codex terminou');
  expect(logged()).toHaveLength(1);
});

test('a turn that the service cuts short goes on after a pause, with what it was told, and not for ever', async () => {
  const isOverloaded = (code: number) => code === 247;
  const { run, logged, rests, shows, goOn } = play(['tool'], [], { isOverloaded, pausesMs: [0, 60_000] });
  await shows('aguardando');
  run.send('busy?');
  await shows('sobrecarregado — o maestro Codex continua em 1 min');
  const [, first, second] = logged();
  expect(first).toEqual(['resume', 's1', `${MARKER} busy?`]);
  expect(second![2]).toMatch(/overloaded[^]*\[USER MESSAGE DURING MISSION\] busy\?$/);
  expect([run.isResting(), rests.mock.calls.length]).toEqual([true, 3]);
  goOn();
  run.send('And now?');
  await expect.poll(() => logged()[3]?.[2]).toMatch(/busy\?\n\n\[USER MESSAGE DURING MISSION\] And now\?$/);
  await expect.poll(() => run.isResting()).toBe(true);
  run.endInput();
  expect((await run.done).code).toBe(0);

  vi.stubEnv('BUSY', '1');
  const other = play(['begin'], [], { isOverloaded, pausesMs: [0] });
  expect((await other.run.done).code).toBe(247);
  expect(other.logged()).toHaveLength(2);

  const ended = play(['begin'], [], { isOverloaded });
  await ended.shows('sobrecarregado');
  ended.run.endInput(); // as by a person who closes the mission
  expect((await ended.run.done).code).toBe(0);
});

test('the last turn may end, but none follows it', async () => {
  const { run, logged, goOn } = play(['wait', 'tool'], [WORKING]);
  run.endInput();
  goOn();
  expect(await run.done).toMatchObject({ code: 0, output: '{"session":"s1"}\n{"type":"tool_use"}\n' });
  expect(logged()).toHaveLength(1);
});

test('usage of a process is told before its end, also what is read late', async () => {
  const usage = { input: 1, output: 2, cacheRead: 3, cacheWrite: 4 };
  const dispose = vi.fn<() => void>();
  const { run, output } = play(['begin'], [], {
    keepAlive: undefined,
    usageTap: (_, __, emit) => ({ flush: async () => emit(usage), dispose }),
  });
  await run.done;
  expect(output()).toBe(`{"session":"s1"}\n${JSON.stringify({ type: 'evu.usage', usage })}\n`);
  expect(dispose).toHaveBeenCalledOnce();
});

test('a prompt that the system refuses ends the run with its reason', async () => {
  const { run, output } = play(['x'.repeat(200_000)], []);
  expect(await run.done).toEqual({ code: -1, output: expect.stringContaining('E2BIG') });
  expect(output()).toContain('o texto é longo demais para este CLI');
});
