import { setTimeout as sleep } from 'node:timers/promises';
import { adapterFor } from '@halvek/adapters/adapters';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { emptyMetrics } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { KeyMode } from './keyReader.ts';
import type { PaneWatcher } from './programObserver.ts';
import type { Terminal } from './pty.ts';
import { Screen } from './screen.ts';
import { TerminalSession, TIMINGS } from './terminalSession.ts';

// What happens between a program's output and the silence after it: no real program could hold that moment still.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }));
afterEach(() => void vi.useRealTimers());

const PASSWORD = '[sudo] password for dev: ';
const MENU = 'Delete it?\r\n❯ 1. Yes\r\n  2. No\r\nEnter to confirm · Esc to cancel\r\n';

const start = (adapter: AdapterId, watcher?: PaneWatcher, screen?: Screen, isPersons = false) => {
  const typed: string[] = [];
  const events: PaneEvent[] = [];
  const terminal = { running: true, write: (data: string) => void typed.push(data), keyMode: () => null };
  const session = new TerminalSession({
    paneId: 'pane',
    adapter: adapterFor(adapter),
    terminal: terminal as Terminal,
    screen,
    sink: (event) => events.push(event),
    scrollbackCap: 10_000,
    timings: { ...TIMINGS, AFTER_STEER: { quiet: 0, atMost: 0 } },
    isPersons,
    release: async () => {},
  });
  const print = (text: string, silenceMs = TIMINGS.READY_QUIET_MS) => {
    session.onData(text);
    vi.advanceTimersByTime(silenceMs);
  };
  const prompts = () => events.flatMap((event) => (event.type === 'prompt' ? [event.kind] : []));
  session.start(watcher);
  print('$ ');
  return { session, terminal, typed, print, prompts, events };
};

test.each([
  ['shell', PASSWORD, 'password'],
  ['evu', MENU, 'choice'],
] as const)('a prompt for %s is not typed into a question that has only just come', async (adapter, question, kind) => {
  const { session, typed, print, prompts } = start(adapter);
  print(`\r\n${question}`, TIMINGS.BEFORE_SEND.quiet);
  expect(await session.send('ls')).toBe('asks');
  expect(typed).toEqual([]);
  expect(prompts()).toEqual([kind]);
});

test('a question that a prompt has cancelled on its way does not hold it back', async () => {
  const { session, typed, print } = start('evu');
  session.onWatched({ type: 'status', paneId: 'pane', status: 'tool_use' });
  print(MENU, 0);
  const sent = session.send('stop');
  await new Promise(setImmediate);
  expect(typed).toEqual(['\x1b']);
  print('Interrupted\r\n', TIMINGS.BEFORE_SEND.quiet);
  expect(await sent).toBe('taken');
});

test('the notice of a limit holds back only what may wait', async () => {
  const { session, typed, print, prompts } = start('evu');
  print("\r\nYou've hit your usage limit\r\n");
  expect(await session.send('Next card', { mayInterrupt: false })).toBe('asks');
  expect(typed).toEqual([]);
  expect(await session.send('/effort high')).toBe('taken');
  expect(session.pending).toMatchObject({ isLimit: true }); // nothing else would say why it waits
  expect(await session.send('Go on')).toBe('taken');
  expect(prompts()).toEqual(['text', null]);
});

test('a password is not typed once its question has gone: it would be shown', async () => {
  const { session, typed, print, prompts } = start('shell');
  print(`\r\n${PASSWORD}`);
  await vi.waitUntil(() => session.pending);
  print('\r\nsudo: timed out reading password\r\n$ ', 0);
  expect(await session.sendSecret('hunter2')).toBe(false);
  expect(typed).toEqual([]);
  expect(prompts()).toEqual(['password', null]);
});

test('what hides the keys while it shows how far it is asks for no password, and a question is known at once', () => {
  const { terminal, print, prompts } = start('shell');
  Object.assign(terminal, { keyMode: (): KeyMode => ({ byKey: false, isHidden: true }) });
  for (const row of ['\r\n10%', '\r20%', '\r30%']) print(row, 100);
  expect(prompts()).toEqual([]);
  print('\r\nMot de passe : ', TIMINGS.SHELL_FLOW_LOOK_MS);
  expect(prompts()).toEqual(['password']);
});

test('a shell whose prompt is ">" comes to rest, also where the user has begun to type there', async () => {
  const { session, print, events } = start('shell');
  for (const row of ['\r\n\x1b[?2004h> ', 'sudo ls', `\r\n\x1b[?2004l${PASSWORD}`]) {
    print(row);
    await new Promise(setImmediate);
  }
  expect(await session.sendSecret('hunter2')).toBe(true);
  print('\r\n\x1b[?2004h> ');
  await new Promise(setImmediate);
  expect(events.at(-1)).toMatchObject({ status: 'idle' });
});

test.each(['shell', 'grok'] as const)('%s is at work on what begins with a path', async (adapter) => {
  const { session, events } = start(adapter);
  expect(await session.send('/opt/build.sh --all')).toBe('taken');
  expect(events.at(-1)).toMatchObject({ status: 'thinking' });
});

test.each([
  ['an interruption', (session: TerminalSession) => session.interrupt()],
  ['Escape in the terminal', (session: TerminalSession) => session.write('\x1b')],
  ['Ctrl-C in the terminal', (session: TerminalSession) => session.write('\x03')],
])('a menu that %s has cancelled is asked no longer', (_, cancel) => {
  const { session, print, prompts } = start('evu');
  print(MENU);
  cancel(session);
  print('Interrupted\r\n');
  expect(session.pending).toBeNull();
  expect(prompts()).toEqual(['choice', null]);
});

test('a question ends with its program', async () => {
  const { session, print, prompts } = start('shell');
  print(`\r\n${PASSWORD}`);
  await vi.waitUntil(() => session.pending);
  session.onExit(1);
  expect(prompts()).toEqual(['password', null]);
});

test('the costs of the last request are told before the end of the program', () => {
  let isWatching = true;
  const { session, events } = start('claude', {
    start() {},
    flush: () => isWatching && session.onWatched({ type: 'metrics', paneId: 'pane', metrics: emptyMetrics() }),
    dispose: () => (isWatching = false),
  });
  session.onExit(0);
  expect(events.slice(-3).map(({ type }) => type)).toEqual(['metrics', 'exit', 'status']);
  expect(isWatching).toBe(false);
});

const withScreen = (adapter: AdapterId, isPersons?: boolean) =>
  start(adapter, undefined, new Screen({ cols: 80, rows: 24 }), isPersons);

test('a menu that blinks is found, stays through a late line of the transcript, and is gone when it is erased', () => {
  const { session, print, prompts, events } = withScreen('claude');
  const blink = () => Array.from({ length: 6 }, () => print('\x1b[24H●', 300));
  print(`\r\n${MENU}`, 0);
  blink();
  session.onWatched({ type: 'status', paneId: 'pane', status: 'tool_use' });
  expect(events.findLast(({ type }) => type === 'status')).toMatchObject({ status: 'waiting_for_input' });
  print('\x1b[2J', 0);
  blink();
  expect(prompts()).toEqual(['choice', null]);
});

test('a used-up limit is read from the screen, until it is answered', async () => {
  const { session, print } = withScreen('claude');
  const words = "You've hit your 5-hour limit · resets 3pm".replaceAll(' ', '\x1b[1C');
  print(`\x1b[2J\x1b[9H❯\x1b[1CGo\x1b[10H${words}\x1b[12HWorked for 1s\x1b[22H────\x1b[23H❯\x1b[1C`);
  expect(session.pending).toMatchObject({ kind: 'text', question: "You've hit your 5-hour limit · resets 3pm" });
  session.write('go on\r');
  print('\x1b[23H❯\x1b[1C\x1b[K');
  expect(session.pending).toBeNull();
  const drawnAnew = `\x1b[2J\x1b[9H❯ Go\x1b[10H${words}\x1b[12H❯ go on\x1b[13HAll done\x1b[22H────\x1b[23H❯ `;
  print(drawnAnew);
  expect(session.pending).toBeNull();
  print(`${drawnAnew}\x1b[15H❯ More\x1b[16H${words}`);
  expect(session.pending).toMatchObject({ kind: 'text' });
});

test('an agent that writes of a limit or a login has not met its own', () => {
  const { session, print } = withScreen('claude');
  const answer = (text: string) => print(`\x1b[2J\x1b[9H❯ Go\x1b[10H● ${text}\x1b[22H────\x1b[23H❯ `);
  for (const others of [
    'The banner now says “You’ve reached your limit. Upgrade to go on.”',
    'Without a token it prints Not logged in · Please run /login and ends.',
    'It now says "Not logged in · Please run /login"',
  ]) {
    answer(others);
    expect(session.pending).toBeNull();
  }
  for (const own of [
    'Not logged in · Please run /login',
    'Please run /login · API Error: 401 {"type":"error"}',
    'API Error: 401 {"type":"error","request_id":"req_1"} · Please run /login',
    'API Error: 401 "Unauthorized" · Please run /login',
    'You’ve reached your limit. Upgrade to go on.',
    '\r■ Usage limit reached. You’ve reached your limit.',
  ]) {
    answer('Done.');
    expect(session.pending).toBeNull();
    answer(own);
    expect(session.pending).toMatchObject({ kind: 'text' });
  }
  print('\x1b[12H● Usage limit reached · continuing automatically at 3pm');
  expect(session.pending).toMatchObject({ kind: 'text' });
  print('\x1b[12H● All done.\x1b[K');
  expect(session.pending).toBeNull();
});

test('a silent CLI is ready only with its input line, and gets Enter after its echo, until it takes the prompt', async () => {
  const { session, print, typed } = withScreen('gemini');
  const sent = session.send('hello');
  print('Loading', 5000);
  print('\x1b[2J', TIMINGS.READY_MAX_WAIT_MS);
  await new Promise(setImmediate);
  expect(typed).toEqual([]);
  print('\r\n > Type your message');
  await new Promise(setImmediate);
  print('\x1b[s\x1b[HA tip\x1b[u', 5000);
  await vi.waitUntil(() => typed.length > 0, { timeout: 15_000 }); // it looks again in real time
  await sleep(3 * TIMINGS.SILENCE_POLL_MS);
  expect(typed).toEqual(['\x1b[200~hello\x1b[201~']);
  print('\r > hello\x1b[K', 1);
  await vi.waitUntil(() => typed.includes('\r'), { timeout: 15_000 });
  print('\r\n', 5000); // taken for a line feed
  await vi.waitUntil(() => typed.length === 3, { timeout: 15_000 });
  print('\x1b[A\r > Type your message', 1);
  session.onWatched({ type: 'heard', paneId: 'pane', text: 'hello' });
  expect(await sent).toBe('taken');
});

test('a notice that Codex prints over its input line while it starts is no text of the person, and gets no key', async () => {
  const { session, print, typed } = withScreen('codex');
  print('\x1b[2J\x1b[20H› state db backfill is running; waiting up to\r\n30s before retrying');
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  const sent = session.send('Hello');
  await sleep(20 * TIMINGS.SILENCE_POLL_MS);
  expect(typed).toEqual([]);
  print('\x1b[2J\x1b[20H› \x1b[2mAsk Codex to do anything\x1b[22m', 1);
  await vi.waitUntil(() => typed.length > 0, { timeout: 15_000 });
  expect(typed).toEqual(['\x1b[200~Hello\x1b[201~']);
  session.onExit(0);
  expect(await sent).toBe('takenBack');
});

test('a prompt does not wait for the dots that dance around the input line of Codex', async () => {
  const { session, print, typed, events } = withScreen('codex');
  print('\x1b[2J\x1b[20H›⠁\x1b[2mAsk Codex to do anything\x1b[22m⡀', 1);
  const frames = [
    '\x1b[?2026h\x1b[19;9H\x1b[38;2;59;63;60m⠂ \x1b[20;2H⠁\x1b[0m\x1b[?2026l',
    '\x1b[?2026h\x1b[20;3H\x1b[?25h\x1b[?2026l',
  ];
  const clock = setInterval(() => frames.forEach((frame) => print(frame, 50)), 5);
  onTestFinished(() => clearInterval(clock));
  const begun = performance.now();
  const sent = session.send('Hello');
  await vi.waitUntil(() => typed.length > 0, { timeout: 15_000 });
  expect(typed).toEqual(['\x1b[200~Hello\x1b[201~']);
  expect(performance.now() - begun).toBeLessThan(TIMINGS.BEFORE_SEND.atMost / 2);
  expect(events.flatMap((event) => (event.type === 'data' ? event.chunk : []))).toEqual(expect.arrayContaining(frames));
  session.onExit(0);
  expect(await sent).toBe('takenBack');
});

const CODEX_AT_REST = '\x1b[20;3H\x1b[K\x1b[2mAsk Codex to do anything\x1b[22m';
const KEEPS_COMMAND = `\x1b[2J\x1b[18H  1 background terminal running · /ps to view · /stop to close\x1b[20H› ${CODEX_AT_REST}`;

test('a command that Codex keeps when it is stopped is stopped as well, where it must rest', async () => {
  const { session, print, typed } = withScreen('codex');
  print(KEEPS_COMMAND);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  const stopped = session.interrupt(() => true);
  await vi.waitUntil(() => typed.length === 1);
  session.onWatched({ type: 'status', paneId: 'pane', status: 'idle' });
  await vi.waitUntil(() => typed.length === 2);
  print('\x1b[20;3H\x1b[K/stop', 1);
  await vi.waitUntil(() => typed.length === 3);
  print(`\x1b[18H\x1b[K• Stopping all background terminals.${CODEX_AT_REST}`, 1);
  expect(await stopped).toBe(true);
  print(KEEPS_COMMAND); // what runs while it is idle may be the person's
  await session.interrupt(() => true);
  expect(typed).toEqual(['\x1b', '\x1b[200~/stop\x1b[201~', '\r']);
});

test.each([
  [true, 'error'],
  [false, 'status tool_use'],
])('the key for Codex stops no sub-agent. Where they must rest (%s), its program is ended', async (mustRest, last) => {
  const watcher = { start() {}, flush() {}, dispose() {}, delegates: true };
  const { session, terminal, events } = start('codex', watcher);
  Object.assign(terminal, { end: async () => Object.assign(terminal, { running: false }) });
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  await session.interrupt(() => mustRest);
  const story = events.map((event) => (event.type === 'status' ? `status ${event.status}` : event.type));
  expect(story.at(-1)).toBe(last);
});

test("in the person's own pane, Codex keeps its commands: a server of theirs may be among them", async () => {
  const { session, print, typed } = withScreen('codex', true);
  print(KEEPS_COMMAND);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  const stopped = session.interrupt(() => true);
  await vi.waitUntil(() => typed.length === 1);
  session.onWatched({ type: 'status', paneId: 'pane', status: 'idle' });
  await stopped;
  expect(typed).toEqual(['\x1b']);
});

test('only between dots is a frame without a change no news: Codex also draws such ones while it still starts', () => {
  const [same, dots, erased] = ['\x1b[?2026h\x1b[0m\x1b[20;3H\x1b[?2026l', '\x1b[19;9H⠂ ', '\x1b[20;8H\x1b[K'];
  const screen = new Screen({ cols: 80, rows: 24 });
  const cut = [`${dots}\x1b[38;2`, ';59m⠄'];
  const chunks = [same, dots, same, ...cut, erased, same, dots, '\x1b]0;⠸ shop\x07', same];
  expect(chunks.filter((chunk) => !screen.write(chunk))).toEqual([dots, same, ...cut, dots]);
});

const CLAUDE_AT_REST = `\x1b[2J\x1b[5H❯ Hello\x1b[21H${'─'.repeat(80)}\x1b[23H${'─'.repeat(80)}\x1b[22H❯ `;

test('a prompt does not cancel a question that has come into sight just now', async () => {
  const { session, print, typed } = withScreen('claude');
  print(CLAUDE_AT_REST);
  session.onWatched({ type: 'status', paneId: 'pane', status: 'tool_use' });
  print(`\x1b[2J\x1b[5H${MENU}`, 0);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  expect(await session.send('1')).toBe('asks');
  expect(typed).toEqual([]);
});

test('a view that the person has left open gets no prompt, and can be closed', async () => {
  const { session, print, typed, events } = withScreen('claude');
  const status = () => events.findLast((event) => event.type === 'status')?.status;
  print(CLAUDE_AT_REST);
  print(`\x1b[2J\x1b[5H❯ Hello\x1b[23H${'─'.repeat(80)}\r\n  Showing detailed transcript`, 5000);
  expect(status()).toBe('idle');
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5); // it waits whether the input line comes back
  onTestFinished(() => clearInterval(clock));
  expect(await session.send('Go on')).toBe('asks');
  expect(typed).toEqual([]);
  expect(status()).toBe('waiting_for_input');
  expect(session.pending).toMatchObject({ question: expect.stringContaining('detailed transcript') });

  expect(await session.answer(null, 'Go on')).toBe('refused');
  await session.interrupt();
  expect(typed).toEqual([]);
  expect(status()).toBe('waiting_for_input');
  const answer = session.answer(1, null);
  await vi.waitUntil(() => typed.length > 0);
  print(CLAUDE_AT_REST, 1);
  expect(await answer).toBe('taken');
  expect(typed).toEqual(['\x1b']);
  expect([session.pending, status()]).toEqual([null, 'idle']);
});

test('an agent that ends while a prompt waits for its input line has ended', async () => {
  const { session, terminal, print, events } = withScreen('claude');
  print(CLAUDE_AT_REST);
  print('\x1b[2J\x1b[5HGoodbye', 5000);
  const sent = session.send('Go on');
  await sleep(3 * TIMINGS.SILENCE_POLL_MS);
  terminal.running = false;
  session.onExit(0);
  expect(await sent).toBe('takenBack');
  expect(events.at(-1)).toMatchObject({ status: 'done' });
});

test('an agent that is told to end has ended', async () => {
  const { session, terminal, print, typed, events } = withScreen('claude');
  print(CLAUDE_AT_REST);
  const sent = session.send('/quit');
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  await vi.waitUntil(() => typed.length > 0);
  print('/quit', 1);
  await vi.waitUntil(() => typed.includes('\r'));
  print('\x1b[2J', 1);
  terminal.running = false;
  session.onExit(0);
  await sent;
  expect(events.at(-1)).toMatchObject({ status: 'done' });
});

test('a command that Claude writes down nowhere is not sent again as a text', async () => {
  const { session, print, typed, events } = withScreen('claude');
  print(CLAUDE_AT_REST);
  print('\x1b[s\x1b[6H● Unknown command: /release. Did you mean /release-notes?\x1b[u');
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  const sent = session.send('/release-notes');
  await vi.waitUntil(() => typed.length === 1);
  print('/release-notes', 1);
  await vi.waitUntil(() => typed.includes('\r'));
  print('\x1b[22H❯ \x1b[K', 1);
  expect(await sent).toBe('taken');
  expect(typed).toEqual(['\x1b[200~/release-notes\x1b[201~', '\r']);
  expect(events.findLast(({ type }) => type === 'status')).toMatchObject({ status: 'idle' });
});

test('a turn that the person has stopped before its file was read keeps no agent at work', () => {
  const { session, print, events } = withScreen('claude');
  print(`${CLAUDE_AT_REST}\x1b]0;◐ Claude Code\x07`);
  session.write('\x1b');
  session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  print('\x1b]0;✳ Claude Code\x07', 1); // it shows only now that it has stopped
  vi.advanceTimersByTime(TIMINGS.AGENT_IDLE_QUIET_MS);
  expect(events.at(-1)).toMatchObject({ status: 'idle' });
});

test('an agent that has answered is idle, though the person types on', () => {
  const { print, events } = withScreen('gemini');
  const status = () => events.findLast((event) => event.type === 'status')?.status;
  print('\r\n > Type your message');
  print('\x1b[H(esc to cancel, 0s)\x1b[2H > ');
  expect(status()).toBe('thinking');
  print('\x1b[H\x1b[K\x1b[2H > ', 500);
  for (const key of 'and then') print(key, 500);
  expect(status()).toBe('idle');
});

test('an agent whose notice has gone from its output comes to rest', () => {
  const { session, print, events } = withScreen('claude');
  print(CLAUDE_AT_REST);
  session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  print('\x1b[s\x1b[12H● Please run /login · API Error: 401\x1b[u', 5000);
  expect(session.pending).not.toBeNull();
  print(CLAUDE_AT_REST.repeat(10), 5000);
  expect(session.pending).toBeNull();
  expect(events.findLast(({ type }) => type === 'status')).toMatchObject({ status: 'idle' });
});

test('an agent at work below a view is stopped, also where the user has switched its title off', async () => {
  const { session, print, typed } = withScreen('claude');
  print(CLAUDE_AT_REST);
  session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  print('\x1b[2J\x1b[24H  Showing detailed transcript', 5000);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  expect(await session.send('Go on')).toBe('asks');
  await session.interrupt();
  expect(typed).toEqual(['\x1b']);
});

test.each([
  ['is stopped once it closes', true],
  ['works on where its mission has resumed', false],
])('no key reaches an editor that the person has over an agent at work, which %s', async (_, mustStop) => {
  const { session, print, typed } = withScreen('claude');
  print(CLAUDE_AT_REST);
  print('\x1b]0;◐ Claude Code\x07\x1b[2J\x1b[HHalf a brief\r\n~', 5000);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  expect(await session.send('Go on')).toBe('asks');
  let mustRest = true;
  await session.interrupt(() => mustRest);
  expect(typed).toEqual([]);
  session.write('\r'); // a line in that editor
  mustRest = mustStop;
  print(`\x1b]0;◑ Claude Code\x07${CLAUDE_AT_REST}`, 1);
  if (mustStop) await vi.waitUntil(() => typed.length > 1);
  else await sleep(2 * TIMINGS.LOOK_MS); // it looks in real time whether the editor has closed
  print('\x1b]0;✳ Claude Code\x07', 1);
  await vi.waitUntil(() => session.pending === null);
  expect(typed).toEqual(mustStop ? ['\r', '\x1b'] : ['\r']);
});

test('an agent that goes on after an editor has closed asks no longer to close it, though its output never pauses', async () => {
  const { session, print } = withScreen('claude');
  print(CLAUDE_AT_REST);
  print('\x1b]0;◐ Claude Code\x07\x1b[2J\x1b[HHalf a brief\r\n~', 5000);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  expect(await session.send('Go on')).toBe('asks');
  clearInterval(clock);
  expect(session.pending).not.toBeNull();
  for (const mark of '◑◒◓◐◑◒') print(`\x1b]0;${mark} Claude Code\x07${CLAUDE_AT_REST}`, 300);
  expect(session.pending).toBeNull();
});

test('an editor that has only just opened gets no key either, and an agent that ends behind it has ended', async () => {
  const { session, terminal, print, typed, events } = withScreen('claude');
  print(CLAUDE_AT_REST);
  print('\x1b]0;◐ Claude Code\x07\x1b[2J\x1b[HHalf a brief\r\n~', 500);
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  await session.interrupt();
  expect(typed).toEqual([]);
  expect(session.pending).not.toBeNull();
  terminal.running = false;
  session.onExit(137);
  await sleep(2 * TIMINGS.LOOK_MS); // it looks in real time whether the editor has closed
  expect(events.at(-1)).toMatchObject({ status: 'error' });
});

test('a prompt whose mission is paused on its way is not typed, and its turn stays', async () => {
  const { session, typed } = start('evu');
  session.write('x'); // it waits until the person has finished
  let isPaused = false;
  const sent = session.send('Go on', { mayBegin: () => !isPaused });
  await new Promise(setImmediate);
  isPaused = true;
  vi.advanceTimersByTime(TIMINGS.TYPING_PAUSE_MS);
  expect(await sent).toBe('busy');
  expect(typed).toEqual(['x']);
});

test('what only begins like the command that ends a conversation is typed as a text', async () => {
  const { session, print, typed } = withScreen('gemini');
  print('\r\n > Type your message');
  let isOver = false;
  void session.send('/new page is blank').finally(() => (isOver = true));
  await vi.waitUntil(() => typed.length === 2);
  expect(typed).toEqual(['\\', '\x1b[200~/new page is blank\x1b[201~']);
  print('\r > \\/new page is blank', 1);
  await vi.waitUntil(() => typed.includes('\r'), { timeout: 15_000 });
  print('\r > Type your message\x1b[K', 1);
  await vi.waitUntil(() => isOver, { timeout: 15_000 });
});

test.each([
  ['with its accents joined', 'a\u0301gua', 'água', false],
  ['with a picture in place of its path', 'What is this?\n/tmp/shot.png', 'What is this?\n[Image #1]', true],
])('a prompt that the CLI writes down %s has been taken', async (_, prompt, text, isAnswered) => {
  const { session, print, typed } = withScreen('gemini');
  print('\r\n > Type your message');
  session.onWatched({ type: 'heard', paneId: 'pane', text: 'Earlier' });
  const sent = session.send(prompt);
  await vi.waitUntil(() => typed.length === 1);
  print('\r > What\x1b[K', 1);
  await vi.waitUntil(() => typed.includes('\r'), { timeout: 15_000 });
  print('\r > Type your message\x1b[K', 1);
  session.onWatched({ type: 'heard', paneId: 'pane', text });
  if (isAnswered) session.onWatched({ type: 'metrics', paneId: 'pane', metrics: { ...emptyMetrics(), requests: 1 } });
  const clock = setInterval(() => vi.advanceTimersByTime(100), 5);
  onTestFinished(() => clearInterval(clock));
  expect(await sent).toBe('taken');
});

test('the key that would suspend an agent does not reach it, as no shell is there to wake it', () => {
  const { session, typed } = start('evu');
  session.write('\x1a');
  expect(typed).toEqual([]);
});

test('a program that shows nothing gets no prompt, and an interruption ends the wait', async () => {
  const { session, print } = withScreen('claude');
  print('\x1b[2J');
  const sends = [session.send('one'), session.send('two')];
  await session.interrupt();
  expect(await Promise.all(sends)).toEqual(['takenBack', 'takenBack']);
  const sent = session.send('three');
  await new Promise(setImmediate);
  vi.advanceTimersByTime(TIMINGS.LOADING_MAX_MS);
  expect(await sent).toBe('takenBack');
  expect(session.whyRefused).toContain('shows nothing');
});

test('once output was dropped, the scrollback still draws the whole screen', () => {
  const { session, print } = withScreen('codex');
  print('\x1b[?1049h\x1b[?25l\x1b[20H›\x1b[1CAsk\x1b[1CCodex');
  print('\x1b[5HWorking'.repeat(1000));
  session.onData('\x1b[6HNot read yet\x1b[7');
  const reloaded = new Screen({ cols: 80, rows: 24 });
  reloaded.write(`${session.scrollback}HLive`);
  vi.advanceTimersByTime(1);
  expect(reloaded.rows().filter(Boolean)).toEqual(['Working', 'Not read yet', 'Live', '› Ask Codex']);
  expect(session.scrollback).toContain('\x1b[?25l');
});

/** A real clock, and an agent that prints what `type` answers to its keys. */
const runAgent = (type: (key: string) => string | undefined, timings: Partial<typeof TIMINGS>) => {
  vi.useRealTimers();
  const screen = new Screen({ cols: 80, rows: 24 });
  const events: PaneEvent[] = [];
  const typed: string[] = [];
  const terminal = {
    running: true,
    write(key: string) {
      typed.push(key);
      const printed = type(key);
      if (printed) session.onData(printed);
    },
    async end() {
      terminal.running = false;
      session.onExit(143);
    },
  };
  const session: TerminalSession = new TerminalSession({
    paneId: 'pane',
    adapter: adapterFor('claude'),
    terminal: terminal as unknown as Terminal,
    screen,
    sink: (event) => events.push(event),
    scrollbackCap: 10_000,
    timings: { ...TIMINGS, STOP_PRESS: { quiet: 5, atMost: 20 }, SILENCE_POLL_MS: 5, ...timings },
    release: async () => {},
  });
  const statuses = () => events.flatMap((event) => (event.type === 'status' ? [event.status] : []));
  return { session, typed, statuses, screen };
};

/** The key that stops a turn reaches it only after it has done this many other things. */
const agentAtWork = (deafTo: number, timings: Partial<typeof TIMINGS> = {}) => {
  let keys = 0;
  const agent = runAgent(() => `\x1b]0;${++keys > deafTo ? '✳' : '◑'} Claude Code\x07`, timings);
  agent.session.onData('\x1b]0;◐ Claude Code\x07❯ ');
  return agent;
};

/** It goes on by itself once its limit is reset. Escape ends that, or means the text in its input line. */
const agentAtLimit = async ({ canSetAside = false } = {}) => {
  let line = '';
  let aside = '';
  let waits = true;
  const draw = () =>
    [
      '\x1b[2J\x1b[H❯ Hello',
      "  ⎿  You've hit your 5-hour limit · resets 3pm",
      '● Usage limit reached again · continuing automatically at', // a narrow pane wraps it
      '  3pm · esc to cancel',
      waits ? '' : '● Automatic continue cancelled · /rate-limit-options to re-arm',
      '─'.repeat(80),
      `❯ ${line}`,
      '─'.repeat(80),
      `${waits ? '    Continuing automatically at 3pm · Esc to cancel' : ''}\x1b[7;${3 + line.length}H`,
    ].join('\r\n');
  const agent = runAgent(
    (key) => {
      if (key === '\x1b') waits &&= line !== '';
      else if (key === '\x7f') line = '';
      else if (key === '\x13' && canSetAside) [line, aside] = [aside, line];
      else if (/^\w/.test(key)) line += key;
      return draw();
    },
    {
      STOP_PRESS: { quiet: 5, atMost: 5000 }, // a busy machine draws late
      FLOW_LOOK_MS: 5,
      READY_QUIET_MS: 20,
      ECHO_MAX_WAIT_MS: 20,
      FIRST_ECHO_MAX_WAIT_MS: 20,
      LOOK_MS: 5,
      TITLE_STANDS_MS: 20,
    },
  );
  agent.session.onWatched({ type: 'status', paneId: 'pane', status: 'thinking' });
  agent.session.onData(draw());
  await expect.poll(() => agent.session.pending).toMatchObject({ isLimit: true });
  return agent;
};

test('an agent is idle only once it has stopped, though the first keys did something else', async () => {
  const { session, typed, statuses, screen } = agentAtWork(2);
  await expect.poll(() => screen.title).toContain('◐');
  expect(await session.interrupt()).toBe(true);
  expect(typed).toEqual(['\x1b', '\x1b', '\x1b']);
  expect(statuses()).toEqual(['idle']);
});

test('an agent that must rest is stopped whenever it begins by itself, until it may work or the person tells it something', async () => {
  const { session, typed, statuses } = agentAtWork(0, { FLOW_LOOK_MS: 5 });
  let mustRest = true;
  await session.interrupt(() => mustRest);
  const keysOnceItBegins = async () => {
    typed.length = 0;
    const before = statuses().length;
    for (const mark of '◑◒') {
      session.onData(`\x1b]0;${mark} Claude Code\x07`);
      await sleep(50); // it is looked at twice
    }
    await expect.poll(() => statuses()[before]).toBe('thinking');
    const keys = typed.join('');
    session.onData('\x1b]0;✳ Claude Code\x07');
    await session.interrupt(() => mustRest);
    return keys;
  };
  expect(await keysOnceItBegins()).toBe('\x1b');
  for (const idleKeys of ['\x1b', '\x1b[<64;5;5M', 'x', '\x1b\r']) session.write(idleKeys); // the wheel, and a line break
  expect(await keysOnceItBegins()).toBe('\x1b');
  mustRest = false;
  expect(await keysOnceItBegins()).toBe('');
  mustRest = true;
  session.write('\r');
  expect(await keysOnceItBegins()).toBe('');
});

test('an agent that does not stop keeps its turn, and is ended once its mission is aborted', async () => {
  const { session, statuses, screen, typed } = agentAtWork(Infinity, { STOP_MAX_MS: 60, STOP_PATIENCE_MS: 200 });
  await expect.poll(() => screen.title).toContain('◐');
  expect(await session.send('And with tests')).toBe('takenBack');
  expect(new Set(typed)).toEqual(new Set(['\x1b']));
  expect(statuses()).toEqual([]);
  const sent = session.send('And with tests');
  await session.interrupt(() => true);
  expect(await sent).toBe('takenBack');
  expect(statuses()).toEqual(['error']);
});

test('an agent that stands still for a while gets the key that stops it once, and then the prompt', async () => {
  const { session, typed, screen } = runAgent(() => undefined, { STOP_MAX_MS: 20 });
  session.onData('\x1b]0;◐ Claude Code\x07❯ ');
  await expect.poll(() => screen.title).toContain('◐');
  const sent = session.send('And with tests');
  await expect.poll(() => typed).toEqual(['\x1b']);
  await sleep(100); // five times as long as it is given otherwise
  expect(typed).toEqual(['\x1b']);
  session.onData('\x1b]0;✳ Claude Code\x07');
  await expect.poll(() => typed.join('')).toContain('And with tests');
  await session.close();
  await sent;
});

test('an agent that waits for the reset of its limit is stopped, and not ended for the notice that stays in sight', async () => {
  const { session, typed, statuses } = await agentAtLimit();
  await session.interrupt();
  expect(typed).toEqual(['\x1b']);
  expect(statuses().at(-1)).toBe('idle');
});

test('after a restart, the notice of a limit that still stands there ends no agent', async () => {
  const { session, typed, statuses } = runAgent(() => 'x\b', { STOP_MAX_MS: 60 });
  const edge = '─'.repeat(80);
  const notice = "⎿  You've hit your 5-hour limit\r\n\r\n● Usage limit reached · continuing automatically at 3pm";
  session.onData(`❯ Hello\r\n  ${notice}\r\n${edge}\r\n❯ \r\n${edge}\x1b[6;3H`); // the pane is too low for more
  await expect.poll(() => session.pending).toMatchObject({ isLimit: true });
  await session.interrupt();
  expect(typed).toEqual(['\x1b']);
  expect(statuses().at(-1)).toBe('idle');
});

test('an agent that waits for the reset of its limit behind an editor is stopped once that closes, beside its text', async () => {
  const { session, typed, statuses, screen } = await agentAtLimit({ canSetAside: true });
  session.write('Half a text');
  session.onData('\x1b]0;✳ Claude Code\x07\x1b[2J\x1b[HHalf a text\r\n~');
  await expect.poll(() => screen.text()).toMatch(/^Half a text/);
  await session.interrupt();
  session.write('\r'); // closes it
  await expect.poll(() => statuses().at(-1)).toBe('idle');
  expect(typed).toEqual(['Half a text', '\r', '\x13', '\x1b', '\x13']);
});

test.each([
  ['is stopped once that has gone', '\x7f', true],
  ['is left alone once the person sends it', '\r', false],
  ['may go on once its mission does', null, false],
])('beside a text that cannot be set aside, it is not called idle, and %s', async (_, key, isStopped) => {
  const { session, typed, statuses, screen } = await agentAtLimit();
  session.write('Half a text');
  await expect.poll(() => screen.text()).toContain('❯ Half a text');
  let mustRest = true;
  await session.interrupt(() => mustRest);
  session.write('\x1b\r'); // a line break sends nothing
  await expect.poll(() => session.pending?.question).toMatch(/^Not stopped yet.*5-hour limit/s);

  if (key) session.write(key);
  else mustRest = false;
  await expect.poll(() => session.pending?.question ?? '').not.toContain('Not stopped yet');
  await expect.poll(() => statuses().at(-1)).toBe(isStopped ? 'idle' : 'waiting_for_input');
  expect(typed.filter((typedKey) => typedKey === '\x1b')).toHaveLength(isStopped ? 1 : 0);
});

test('an answer to the notice of a limit is not typed behind a text of the person', async () => {
  const { session, typed, screen } = await agentAtLimit();
  session.write('Half a text');
  await expect.poll(() => screen.text()).toContain('❯ Half a text');
  await expect.poll(() => session.pending).not.toBeNull();
  expect(await session.answer(null, 'Go on')).toBe('inTheWay');
  expect(typed.join('')).not.toMatch(/Go on|\r/);
});

test('an agent that goes on once its limit is reset is at work, and asks nothing', async () => {
  const { session, statuses } = await agentAtLimit();
  for (const mark of '◐◑◒') {
    session.onData(`\x1b]0;${mark} Claude Code\x07\x1b[5H● Usage limit reset · Continuing automatically\x1b[K`);
    await sleep(50); // it is looked at twice
  }
  expect(statuses().at(-1)).toBe('thinking');
  expect(session.pending).toBeNull();
});
