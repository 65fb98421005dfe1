import {
  appendFileSync,
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { PaneMetrics } from '@halvek/shared/domain/pane';

import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { claudeSessionFile } from '../cli/sessionFiles.ts';
import { ClaudeSessions } from './claudeSessions.ts';
import { ClaudeUsageWatcher, describeToolInput } from './claudeWatcher.ts';
import { CodexUsageWatcher, type CodexWatchOptions } from './codexWatcher.ts';
import { claudeTalk, codexTalk, geminiTalk, lastAnswerIn, wordsOf } from './lastAnswer.ts';
import { EvuAgentEventsWatcher } from './evuWatcher.ts';
import { GeminiUsageWatcher, type GeminiWatchOptions } from './geminiWatcher.ts';
import { JsonlFollower } from './jsonl.ts';
import type { PaneWatcher, WatchedEvent } from './programObserver.ts';

const sample = (name: string) =>
  readFileSync(join(import.meta.dirname, '../../../test/peers/fakeCli/samples', `${name}.jsonl`), 'utf8');

let root: string;
let events: WatchedEvent[];
const sink = (event: WatchedEvent) => void events.push(event);
beforeEach(() => {
  events = [];
  root = mkdtempSync(join(tmpdir(), 'evu-watchers-'));
  vi.stubEnv('HOME', root);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true });
  });
});
const write = (path: string, text: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
};
const jsonl = (...lines: object[]) => lines.map((line) => `${JSON.stringify(line)}\n`).join('');
const start = <T extends PaneWatcher>(watcher: T): T => {
  watcher.start();
  onTestFinished(() => watcher.dispose());
  return watcher;
};
/** Statuses and tools, in their order. */
const story = () =>
  events.flatMap((event) => {
    if (event.type === 'status') return event.status;
    return event.type === 'tool_use' ? `${event.tool} ${event.detail}` : [];
  });
const metrics = () => events.flatMap((event) => (event.type === 'metrics' ? event.metrics : []));

describe('a file that grows', () => {
  test('every line once, whole, also the last one of a burst', async () => {
    const path = join(root, 'log');
    write(path, '');
    const seen: unknown[] = [];
    const follower = new JsonlFollower(path, { record: ({ n }) => seen.push(n) });
    follower.start();
    onTestFinished(() => follower.dispose());
    const count = 3000;
    for (let n = 0; n < count; n++) {
      const line = Buffer.from(`${JSON.stringify({ n, text: 'é'.repeat(n % 700) })}\n`);
      appendFileSync(path, line.subarray(0, 15)); // can cut a character
      if (n % 50 === 0) await new Promise(setImmediate);
      appendFileSync(path, line.subarray(15));
    }
    await expect.poll(() => seen.length).toBe(count);
    expect(seen).toEqual(Array.from({ length: count }, (_, n) => n));
  });

  test('what the end of the program leaves is read at once, and once only', async () => {
    const path = join(root, 'log');
    write(path, '{"n":1}\n{"n":2}');
    const seen: unknown[] = [];
    const follower = new JsonlFollower(path, { record: ({ n }) => seen.push(n) });
    follower.start();
    follower.drain();
    expect(seen).toEqual([1, 2]);
    await new Promise((resolve) => setTimeout(resolve, 30));
    follower.dispose();
    expect(seen).toEqual([1, 2]);
  });
});

describe('Claude Code', () => {
  const watch = () => start(new ClaudeUsageWatcher('p', '/shop', 'sonnet', sink, 's1'));
  const totals = {
    inputTokens: 2100,
    outputTokens: 1300,
    cacheRead: 4000,
    cacheWrite: 500,
    turns: 1,
    requests: 3,
    contextTokens: 100,
    contextPeak: 5500,
    usd: 0.0197, // 0.0137 for the agent, and 0.006 for a sub-agent on a cheaper model
  };

  test('a turn counts each response once, at its own price', () => {
    const watcher = watch();
    write(claudeSessionFile('/shop', 's1'), sample('claudeTranscript'));
    watcher.flush();
    expect(story()).toEqual(['thinking', 'thinking', 'Write page.html', 'tool_use', 'thinking', 'idle', 'idle']);
    expect(metrics().at(-1)).toEqual(totals);
  });

  test('a resumed session keeps its counters, and nothing happens again', async () => {
    write(claudeSessionFile('/shop', 's1'), sample('claudeTranscript'));
    watch();
    await expect.poll(() => events).toEqual([{ type: 'metrics', paneId: 'p', metrics: totals }]);
    const line = { type: 'assistant', message: { stop_reason: 'end_turn', content: [] } };
    appendFileSync(claudeSessionFile('/shop', 's1'), `${JSON.stringify(line)}\n`);
    await expect.poll(story).toEqual(['idle']);
    expect(metrics().at(-1)!.turns).toBe(2);
  });

  const user = (content: unknown, more = {}) => ({ type: 'user', message: { content }, ...more });

  test('what it was told: a prompt with a long paste, a command, a prompt in the middle of a turn', () => {
    const lines = [
      user('<pasted_content id="1">\nOne\n</pasted_content>\nTwo'),
      user(
        '<command-message>tidy</command-message>\n<command-name>/tidy</command-name>\n<command-args>it</command-args>',
      ),
      user([{ type: 'tool_result', content: 'ok' }]),
      { type: 'queue-operation', operation: 'enqueue', content: 'Wait' },
      { type: 'system', subtype: 'local_command', content: '<command-name>/color</command-name>' },
      { type: 'system', subtype: 'local_command', content: '<local-command-stdout>Set</local-command-stdout>' },
    ];
    write(claudeSessionFile('/shop', 's1'), '');
    const watcher = watch();
    write(claudeSessionFile('/shop', 's1'), lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
    watcher.flush();
    const told = events.flatMap((event) => (event.type === 'heard' ? wordsOf(event.text) : []));
    expect(told).toEqual(['OneTwo', 'tidyit', 'Wait', 'color']);
  });

  const ended = { type: 'assistant', message: { stop_reason: 'end_turn', usage: { input_tokens: 1000 } } };
  const pending = (count?: number) => ({
    type: 'system',
    subtype: 'turn_duration',
    pendingBackgroundAgentCount: count,
  });
  const launched = user([], { toolUseResult: { status: 'async_launched' } });

  test.each([
    ['a refusal', [user('Hi'), { type: 'assistant', isApiErrorMessage: true, message: {} }], 'thinking idle'],
    ['an interruption', [user([{ type: 'text', text: '[Request interrupted by user]' }])], 'idle'],
    ['commands', [user('<command-name>'), user('<bash-input>'), user('Note', { isMeta: true })], ''],
    ['"/compact"', [user('So far:', { isCompactSummary: true }), user('<command-name>')], ''],
    ['an agent in the background', [launched, ended, pending(1)], 'thinking tool_use'],
    ['its end', [launched, ended, pending(1), user('Done'), ended, pending()], 'thinking tool_use thinking idle'],
  ])('the status after %s', (_, lines, statuses) => {
    const watcher = watch();
    write(claudeSessionFile('/shop', 's1'), jsonl(...lines));
    watcher.flush();
    expect(story().join(' ')).toBe(statuses);
  });

  test("a sub-agent's file counts for tokens and costs alone", () => {
    const watcher = watch();
    write(claudeSessionFile('/shop', 's1').replace('.jsonl', '/subagents/agent-1.jsonl'), jsonl(user('Look'), ended));
    watcher.flush();
    expect(story()).toEqual([]);
    expect(metrics().at(-1)).toMatchObject({ inputTokens: 1000, usd: 0.002, contextTokens: 0, turns: 0 });
  });

  test('what the CLI itself reports as the cost holds until the next request', () => {
    const watcher = watch();
    const sum = { type: 'cost-state', totalCostUSD: 0.5 };
    write(
      claudeSessionFile('/shop', 's1'),
      jsonl({ ...ended, message: { ...ended.message, model: 'new' } }, sum, ended),
    );
    watcher.flush();
    expect(metrics()[0]!.isEstimated).toBe(true);
    expect(metrics().at(-1)!.isEstimated).toBeUndefined();
    expect(metrics().at(-1)!.usd).toBe(0.502);
  });

  test('a sum in which the CLI has forgotten a run that was killed takes nothing back', () => {
    const watcher = watch();
    const sum = { type: 'cost-state', totalCostUSD: 0.5 };
    write(claudeSessionFile('/shop', 's1'), jsonl(ended, sum, ended, sum));
    watcher.flush();
    expect(metrics().at(-1)!.usd).toBe(0.502);
  });

  test('a long path has the name that the real CLI gave it', () => {
    const cwd = `/tmp/evu-real-yGBloD/shop/${'a'.repeat(120)}/${'b'.repeat(100)}`;
    expect(claudeSessionFile(cwd, 's1')).toMatch(/\/-tmp-[\w-]{195}-plhh95\/s1.jsonl$/);
  });

  test('after "/clear", the new transcript is followed', async () => {
    const sessions: string[] = [];
    const pane = { id: 'p', cwd: '/shop', model: 'sonnet' };
    const watcher = start(new ClaudeSessions(pane, 's1', sink, (id) => sessions.push(id)));
    const name = (file: string, sessionId: string, startedAt: number) =>
      write(join(root, '.claude/sessions', file), JSON.stringify({ sessionId, startedAt }));
    name('1.json', 's1', 1); // of a CLI that was killed
    name('2.json', 's1', Date.now());
    await watcher.look();
    name('2.json', 's2', Date.now());
    await watcher.look();
    write(claudeSessionFile('/shop', 's2'), jsonl(user('Hi'), ended));
    watcher.flush();
    expect([sessions, story()]).toEqual([
      ['s1', 's2'],
      ['thinking', 'idle'],
    ]);
  });

  test('after "/resume", what that session had spent is told apart', async () => {
    write(claudeSessionFile('/shop', 'old'), sample('claudeTranscript'));
    write(claudeSessionFile('/shop', 'old').replace('.jsonl', '/subagents/agent-1.jsonl'), jsonl(user('Look'), ended));
    const onSession = vi.fn<(id: string, spent?: PaneMetrics) => void>();
    const { birthtimeMs } = statSync(claudeSessionFile('/shop', 'old'));
    await expect.poll(() => Date.now()).toBeGreaterThan(birthtimeMs);
    const watcher = start(new ClaudeSessions({ id: 'p', cwd: '/shop', model: 'sonnet' }, 's1', sink, onSession));
    const name = (sessionId: string) =>
      write(join(root, '.claude/sessions/1.json'), JSON.stringify({ sessionId, startedAt: Date.now() }));
    name('s1');
    await watcher.look();
    name('old');
    await watcher.look();
    await expect.poll(metrics).toHaveLength(1);
    expect(metrics()[0]!.inputTokens).toBe(totals.inputTokens + 1000);
    expect(onSession.mock.calls).toEqual([['s1'], ['old', metrics()[0]]]);
    appendFileSync(claudeSessionFile('/shop', 'old'), jsonl(user('Hi'), ended));
    await expect.poll(() => metrics().at(-1)!.inputTokens).toBe(totals.inputTokens + 2000);
  });

  test('a transcript that is begun only after hours is still found', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    watch();
    vi.advanceTimersByTime(2 * 3_600_000);
    write(claudeSessionFile('/shop', 's1'), sample('claudeTranscript'));
    vi.advanceTimersByTime(10_000);
    vi.useRealTimers();
    await expect.poll(() => metrics().at(-1)).toEqual(totals);
  });

  test('a transcript that cannot be looked at does not fail the start of its pane', () => {
    mkdirSync(join(root, '.claude/projects'), { recursive: true });
    write(dirname(claudeSessionFile('/shop', 's1')), 'a file in the place of its folder');
    start(new ClaudeUsageWatcher('p', '/shop', 'sonnet', sink, 's1')).flush();
    expect(events).toEqual([]);
  });

  test.each([
    [{ description: 'd', command: 'ls' }, 'ls'],
    [{ pattern: 'x'.repeat(120) }, `${'x'.repeat(90)}…`],
    [{ file_path: 'x'.repeat(120) }, 'x'.repeat(120)],
    [{ other: 'a' }, ''],
    ['text', ''],
  ])('detail of %j', (input, detail) => {
    expect(describeToolInput(input)).toBe(detail);
  });
});

describe('Codex', () => {
  const rollout = (id: string) => join(root, '.codex/sessions/2026/01/31', `rollout-2026-01-31T10-00-00-${id}.jsonl`);
  const watch = (options: CodexWatchOptions = {}) =>
    start(new CodexUsageWatcher('p', '/shop', 'gpt-6-sol', sink, { emitStatus: true, ...options }));
  const meta = (id: string, fields: object = {}) => {
    const payload = { id, cwd: '/shop', source: 'cli', ...fields };
    return `${JSON.stringify({ timestamp: new Date(), type: 'session_meta', payload })}\n`;
  };

  test('a new session: its status, tools and tokens', async () => {
    const onSessionId = vi.fn<(id: string) => void>();
    const onRequest = vi.fn<NonNullable<CodexWatchOptions['onRequest']>>();
    write(rollout('exec'), meta('exec', { source: 'exec' }));
    write(rollout('elsewhere'), meta('elsewhere', { cwd: '/other' }));
    write(
      rollout('thread-1'),
      meta('thread-1') + sample('codexRollout').slice(sample('codexRollout').indexOf('\n') + 1),
    );
    watch({ onSessionId, onRequest });
    await expect.poll(story).toEqual(['thinking', 'tool_use', 'shell {"command":["ls","-l"]}', 'thinking', 'idle']);
    expect(onSessionId.mock.calls).toEqual([['thread-1']]);
    expect(metrics()).toMatchObject([
      { inputTokens: 400, cacheRead: 600, outputTokens: 50, requests: 1, contextTokens: 1000 },
      { inputTokens: 0, cacheRead: 1500, cacheWrite: 400, outputTokens: 90, requests: 2, contextPeak: 1000 },
    ]);
    expect(onRequest.mock.calls.map(([usage, at]) => [usage.outputTokens, at])).toEqual([
      [50, Date.parse('2026-01-31T10:00:04.000Z')],
      [40, Date.parse('2026-01-31T10:00:06.000Z')],
    ]);
  });

  test('a resumed session keeps its counters, and nothing happens again', async () => {
    write(rollout('thread-1'), sample('codexRollout'));
    watch({ sessionId: 'thread-1' });
    await expect.poll(metrics).toMatchObject([{ requests: 2, outputTokens: 90 }]);
    expect(story()).toEqual([]);
  });

  test('a sub-agent is paid, and works on while the agent itself rests', async () => {
    const event = (type: string, more = {}) =>
      jsonl({ timestamp: new Date(), type: 'event_msg', payload: { type, ...more } });
    const used = event('token_count', { info: { total_token_usage: { input_tokens: 1000 } } });
    const fast = event('thread_settings_applied', { thread_settings: { service_tier: 'priority' } });
    const begun = meta('two', { session_id: 'one', source: { subagent: 'review' } }) + event('task_started');
    write(rollout('one'), meta('one') + event('task_started') + used);
    const watcher = watch();
    await expect.poll(metrics).toHaveLength(1);
    write(rollout('two'), begun + fast + used);
    await watcher.look();
    await expect.poll(metrics).toHaveLength(2);
    appendFileSync(rollout('one'), event('task_complete'));
    await expect.poll(story).toEqual(['thinking', 'tool_use']);
    appendFileSync(rollout('two'), event('task_complete'));
    await expect.poll(story).toEqual(['thinking', 'tool_use', 'idle']);
    const totals = { inputTokens: 2000, usd: 0.006, requests: 1, contextTokens: 1000 };
    expect(metrics().at(-1)).toMatchObject(totals);

    watcher.dispose();
    events = [];
    watch({ sessionId: 'one' });
    await expect.poll(metrics).toMatchObject([totals]);
    expect(story()).toEqual([]);
  });

  describe.runIf(process.platform === 'linux')('the open files of its program', () => {
    const turn = sample('codexRollout').slice(sample('codexRollout').indexOf('\n') + 1);
    const started = () =>
      `${JSON.stringify({ timestamp: new Date(), type: 'event_msg', payload: { type: 'task_started' } })}\n`;
    const watchOwn = () => {
      const onSessionId = vi.fn<(id: string, spent?: PaneMetrics) => void>();
      return { onSessionId, watcher: watch({ pid: process.pid, onSessionId }) };
    };
    const hold = (id: string, text: string) => {
      write(rollout(id), text);
      const file = openSync(rollout(id), 'a');
      onTestFinished(() => closeSync(file));
      return file;
    };

    test('tell which session it is in after "/new" and "/resume"', async () => {
      // Many keep their settings elsewhere, and link to them.
      mkdirSync(join(root, 'dotfiles'));
      symlinkSync(join(root, 'dotfiles'), join(root, '.codex'));
      const first = hold('one', meta('one') + turn);
      const { onSessionId, watcher } = watchOwn();
      await expect.poll(() => metrics().length).toBe(2);
      write(rollout('helper'), meta('helper', { session_id: 'one', source: { subagent: 'review' } }) + turn);
      await watcher.look();
      hold('two', meta('two') + turn);
      hold('agent', meta('agent', { source: { subagent: 'review' } }) + turn);
      for (let looks = 0; looks < 2; looks++) await watcher.look();
      await expect.poll(() => metrics().length).toBe(6);
      writeSync(first, started());
      await watcher.look();
      await expect.poll(() => metrics().length).toBe(7);
      expect(metrics().at(-1)!.outputTokens).toBe(2 * metrics()[1]!.outputTokens);
      expect(onSessionId.mock.calls).toEqual([['one'], ['two'], ['one', metrics().at(-1)]]);
      await expect.poll(() => story().at(-1)).toBe('thinking');
    });

    test('tell its session from that of another Codex in the folder', async () => {
      const { onSessionId } = watchOwn();
      write(rollout('other'), meta('other') + turn);
      hold('own', meta('own') + turn);
      await expect.poll(() => onSessionId.mock.calls).toEqual([['own']]);
    });

    test('tell which earlier session it goes on with, though it was in none before', async () => {
      const { onSessionId, watcher } = watchOwn();
      hold('thread-1', sample('codexRollout'));
      await watcher.look();
      await expect.poll(metrics).toHaveLength(1);
      expect(onSessionId.mock.calls).toEqual([['thread-1', metrics()[0]]]);
    });
  });

  test('panes in one folder follow a session each, which another takes only to resume it when they have closed', async () => {
    const bound: [id: string, pane: CodexUsageWatcher][] = [];
    const open = (options: CodexWatchOptions = {}) => {
      const pane: CodexUsageWatcher = watch({ ...options, onSessionId: (id) => void bound.push([id, pane]) });
    };
    const ids = () => bound.map(([id]) => id);
    for (let panes = 0; panes < 3; panes++) open();
    write(rollout('a'), meta('a'));
    write(rollout('b'), meta('b'));
    await expect.poll(() => ids().toSorted()).toEqual(['a', 'b']);
    for (const [, pane] of bound) pane.dispose();
    open({ sessionId: 'a' });
    await expect.poll(() => ids().at(2)).toBe('a');
    write(rollout('c'), meta('c'));
    await expect.poll(() => ids().at(3)).toBe('c');
  });
});

describe('Gemini CLI', () => {
  const chats = () => join(root, '.gemini/tmp/shop/chats');
  const begin = (id: string, home = root, startTime = new Date().toISOString(), isNew = id > 'b') => {
    write(join(chats(), '../.project_root'), '/shop');
    const text = `<session_context>\nThe project's temporary directory is: ${home}/.gemini/tmp/shop\n`;
    const context = { type: 'user', content: [{ text }] };
    const prompt = { type: 'user', content: [{ text: 'Fix the page' }] };
    const begun = isNew ? context : { $set: { messages: [context] } };
    write(
      join(chats(), `session-x-${id}.jsonl`),
      jsonl({ sessionId: `${id}-1`, startTime, kind: 'main' }, begun, prompt),
    );
  };
  const answer = (id: string, model: string, more = {}) => {
    const tokens = { input: 3000, output: 100, cached: 2000, thoughts: 50, tool: 10, total: 3160 };
    return jsonl({ id, timestamp: new Date().toISOString(), type: 'gemini', tokens, model, ...more });
  };
  const say = (file: string, text: string) => {
    mkdirSync(dirname(join(chats(), file)), { recursive: true });
    appendFileSync(join(chats(), file), text);
  };
  const watch = (options: GeminiWatchOptions = {}) =>
    start(new GeminiUsageWatcher('p', '/shop', 'pro', sink, { env: { GEMINI_CLI_HOME: root }, ...options }));

  test("each request of the pane's own program counts once, at the price of its model", async () => {
    const watcher = watch();
    begin('aaaaaaaa');
    begin('bbbbbbbb', '/tmp/private-home-of-a-bot');
    say('session-x-bbbbbbbb.jsonl', answer('other', 'gemini-3.8-flash'));
    const first = answer('1', 'gemini-3.1-pro-preview-customtools');
    say('session-x-aaaaaaaa.jsonl', first + first); // once more with its tool's result
    say('aaaaaaaa-1/agent.jsonl', answer('2', 'gemini-3.8-flash')); // a sub-agent
    const spent = { inputTokens: 2020, cacheRead: 4000, outputTokens: 300, requests: 1, contextTokens: 3010 };
    await expect.poll(() => metrics().at(-1)).toMatchObject({ ...spent, usd: 0.0057 });

    begin('cccccccc'); // after "/clear"
    say('session-x-cccccccc.jsonl', answer('3', 'gemini-9-new'));
    await watcher.look();
    await expect.poll(() => metrics().at(-1)).toMatchObject({ requests: 2, cacheRead: 6000, isEstimated: true });
  });

  test("of two panes in one folder, each counts its own program's session", async () => {
    const [idle, busy] = ['', '> Fix the\n  page'].map((screen) => {
      const counted = vi.fn<() => void>();
      watch({ screenText: () => screen, onRequest: counted });
      return counted;
    });
    begin('aaaaaaaa');
    say('session-x-aaaaaaaa.jsonl', answer('1', 'pro'));
    await expect.poll(() => busy!.mock.calls.length).toBe(1);
    expect(idle).not.toHaveBeenCalled();
    say('session-x-bbbbbbbb.jsonl', answer('2', 'pro')); // its head was deleted by another program
    await expect.poll(() => idle!.mock.calls.length).toBe(1);
  });

  test('what a closed pane has spent is not counted for another, also where that resumes its session', async () => {
    const models: string[] = [];
    const closed = watch({ screenText: () => 'Fix the page' });
    const kept = watch({ screenText: () => '', onRequest: ({ model }) => models.push(model) });
    begin('aaaaaaaa');
    say('session-x-aaaaaaaa.jsonl', answer('1', 'of the closed pane'));
    await expect.poll(() => metrics().length).toBe(1);
    closed.flush();
    closed.dispose();
    await kept.look();
    begin('bbbbbbbb');
    say('session-x-bbbbbbbb.jsonl', answer('2', 'its own'));
    await kept.look();
    await expect.poll(() => models).toContain('its own');

    const head = readFileSync(join(chats(), 'session-x-aaaaaaaa.jsonl'), 'utf8')
      .split(/(?<=\n)/)
      .slice(0, 3);
    write(join(chats(), 'session-y-aaaaaaaa.jsonl'), head.join(''));
    await kept.look();
    say('session-x-aaaaaaaa.jsonl', answer('3', 'resumed'));
    await expect.poll(() => models).toContain('resumed');
    expect(models).toEqual(['its own', 'resumed']);
  });

  test('an old session that was resumed here counts from then on', async () => {
    begin('aaaaaaaa', root, '2026-01-01T00:00:00Z');
    const file = 'session-x-aaaaaaaa.jsonl';
    utimesSync(join(chats(), file), 0, 0);
    const watcher = watch();
    await watcher.look();
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
    const writeLater = async (text: string) => {
      say(file, text);
      vi.setSystemTime(Date.now() + 10_000);
      await watcher.look();
    };
    await writeLater(answer('1', 'of another program'));
    await writeLater(jsonl({ $set: { sessionId: 'aaaaaaaa-1' } }, { $set: { messages: [] } }));
    await writeLater(jsonl({ type: 'user', content: [{ text: 'Go on' }] }) + answer('2', 'pro'));
    await expect.poll(metrics).toMatchObject([{ requests: 1, inputTokens: 1010 }]);
  });

  test('a known session is followed into its old file, also from a private home', async () => {
    begin('aaaaaaaa', '/tmp/private-home', '2026-01-01T00:00:00Z');
    say('session-x-aaaaaaaa.jsonl', answer('1', 'old', { timestamp: '2026-01-01T00:00:01Z' }));
    const onRequest = vi.fn<NonNullable<GeminiWatchOptions['onRequest']>>();
    watch({ sessionId: 'aaaaaaaa-1', onRequest });
    await expect.poll(() => onRequest.mock.calls.length).toBe(1);
    say('session-x-aaaaaaaa.jsonl', answer('2', 'new'));
    await expect.poll(() => onRequest.mock.calls.map(([{ model }]) => model)).toEqual(['old', 'new']);
    expect(onRequest.mock.calls[0]![1]).toBe(Date.parse('2026-01-01T00:00:01Z'));
    expect(metrics()).toMatchObject([{ requests: 1 }]);
  });
});

const codexMessage = (role: string, text: string) => ({
  type: 'response_item',
  payload: { type: 'message', role, content: [{ text }] },
});
test.each([
  [
    'Claude Code',
    claudeTalk,
    [
      { type: 'user', message: { content: 'Look' } },
      { type: 'assistant', message: { content: [{ type: 'text', text: 'One' }] } },
      { type: 'user', message: { content: [{ type: 'tool_result', content: 'A file' }] } },
      { type: 'assistant', isSidechain: true, message: { content: [{ type: 'text', text: 'A sub-agent' }] } },
      { type: 'assistant', message: { content: [{ type: 'text', text: 'Two' }] } },
    ],
  ],
  [
    'Codex',
    codexTalk,
    [codexMessage('user', 'Look'), ...['One', 'Two'].map((text) => codexMessage('assistant', text))],
  ],
  [
    'Gemini CLI',
    geminiTalk,
    [
      { type: 'user', content: [{ text: 'Look' }] },
      { type: 'gemini', id: '1', content: 'One' },
      { type: 'gemini', id: '1', content: 'One', toolCalls: [] },
      { type: 'user', content: [{ functionResponse: {} }] },
      { type: 'gemini', id: '2', content: 'Two' },
    ],
  ],
])('the last answer of %s is all that it has said since the last prompt', async (_, talk, turn) => {
  write(join(root, 'session'), jsonl(...turn, ...turn));
  expect(await lastAnswerIn(join(root, 'session'), talk)).toBe('One\n\nTwo');
});

test('our own agent CLI', () => {
  const path = join(root, 'events.jsonl');
  write(path, '');
  const watcher = start(new EvuAgentEventsWatcher('p', 'evu-core', sink, path));
  appendFileSync(path, sample('evuEvents'));
  watcher.flush();
  expect(story()).toEqual(['thinking', 'tool_use', 'edit src/a', 'idle']);
  expect(events.flatMap((event) => (event.type === 'prompt' ? event.kind : []))).toEqual(['password', null]);
  expect(events).toContainEqual({ type: 'error', paneId: 'p', message: 'UNKNOWN: evu-agent error' });
  expect(metrics().map(({ turns }) => turns)).toEqual([0, 0, 1]);
  expect(metrics().at(-1)).toMatchObject({
    inputTokens: 5000,
    outputTokens: 200,
    cacheRead: 0,
    credits: 2,
    contextTokens: 3000,
    contextPeak: 5000,
    requests: 2,
    usd: 0,
  });
});
