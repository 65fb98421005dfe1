/** The fakes are what every other test trusts: their streams must be those that the app's own parsers read. */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { lineSplitter } from '@halvek/shared/lines';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { z } from 'zod';
import { mcpServerOverrides } from '../../../packages/adapters/src/mcp.ts';
import { McpBridge } from '../../../src/main/mcp/bridge.ts';
import { defineTool, fail } from '../../../src/main/mcp/tool.ts';
import { installFakeClis } from './install.ts';
import { differenceOf } from './mcp.ts';
import { startFakeServices } from './services.ts';

const cancelled: string[] = [];
const tools = [
  defineTool({
    name: 'card_create',
    title: 'Create',
    description: '',
    input: z.object({ title: z.string() }),
    handler: ({ title }) => (title ? { ok: true, card: { id: 'card-1', title } } : fail('BAD_TITLE', 'No title.')),
  }),
  defineTool({
    name: 'card_read',
    title: 'Read',
    description: '',
    input: z.object({ id: z.string() }),
    handler: ({ id }) => ({ ok: true, id }),
  }),
  defineTool({
    name: 'wait',
    title: 'Wait',
    description: '',
    input: z.object({}),
    handler: async (_, { signal }) => {
      await new Promise((resolve) => signal!.addEventListener('abort', resolve));
      cancelled.push('wait');
      return { ok: true };
    },
  }),
];
const bridge = new McpBridge(
  {
    get: () => ({ settings: { maestroVoiceEnabled: false }, tasks: [], boardCards: [], boardColumns: [] }),
    announceVoice: () => {},
    noteMissionActivity: () => {},
  },
  { tools: () => tools },
);

const root = mkdtempSync(join(tmpdir(), 'evu-fakes-'));
const path = installFakeClis(join(root, 'bin'));
let run: string; // a folder for each test
let count = 0;
beforeAll(() => bridge.start());
beforeEach(() => {
  run = join(root, String(++count));
  mkdirSync(join(run, '.cursor'), { recursive: true });
});
afterAll(async () => {
  await bridge.stop();
  rmSync(root, { recursive: true });
});

type Event = Record<string, any>;

const play = (name: string, args: string[], script: object, env: object = {}) => {
  writeFileSync(join(run, 'script.json'), JSON.stringify(script));
  const child = spawn(join(root, 'bin', name), args, {
    cwd: run,
    env: {
      PATH: path,
      HOME: run,
      FAKE_CLI_SCRIPT: join(run, 'script.json'),
      FAKE_CLI_LOG: join(run, 'log'),
      ...env,
    },
  });
  const events: Event[] = [];
  let errors = '';
  child.stdout.setEncoding('utf8').on(
    'data',
    lineSplitter((line) => events.push(JSON.parse(line) as Event)),
  );
  child.stderr.on('data', (chunk) => (errors += chunk));
  const exit = new Promise<number | null>((resolve) => child.once('close', resolve));
  return { child, events, exit, errors: () => errors };
};
const say = (text: string) =>
  `${JSON.stringify({ type: 'user', message: { role: 'user', content: [{ type: 'text', text }] } })}\n`;

const [command, ...args] = bridge.serverCommand('m1');
const relay = { command: command!, args, env: bridge.serverEnv() };
const writeServers = (file: string, content: object) => {
  writeFileSync(join(run, file), JSON.stringify(content));
  return join(run, file);
};
const steps = [
  { mcp: 'card_create', args: { title: 'Page' }, expect: { card: { title: 'Page' } }, save: { card: 'card.id' } },
  { mcp: 'card_read', args: { id: '$card' }, expect: { id: 'card-1', gone: null } },
  { usage: [1000, 100, 500, 0] },
  { say: 'All done.' },
];

test('claude leads a mission: messages in, events out, and an interrupt that cancels the running call', async () => {
  const config = writeServers('mcp.json', { mcpServers: { evu: relay } });
  const flags = ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--mcp-config', config];
  const maestro = [steps, [{ mcp: 'wait' }, { say: 'never' }], [{ mcp: 'card_create', args: { title: '' } }]];
  const { child, events, exit, errors } = play('claude', flags, { maestro });
  const results = () => events.filter(({ type }) => type === 'result');

  child.stdin.write(say('the brief'));
  await expect.poll(() => results().length).toBe(1);
  expect(events.map(({ type }) => type)).toEqual(
    'system assistant user assistant user assistant assistant assistant result'.split(' '),
  );
  expect(events[1]!.message.content[0]).toMatchObject({ name: 'mcp__evu__card_create', input: { title: 'Page' } });
  expect(results()[0]).toMatchObject({ result: 'All done.', is_error: false, total_cost_usd: 0.0031 });

  child.stdin.write(say('go on'));
  await expect.poll(() => events.at(-1)!.message?.content[0].name).toBe('mcp__evu__wait');
  await expect.poll(() => events.length).toBeGreaterThan(8);
  child.stdin.write(
    `${JSON.stringify({ type: 'control_request', request_id: 'i', request: { subtype: 'interrupt' } })}\n`,
  );
  await expect.poll(() => results().length).toBe(2);
  await expect.poll(() => cancelled).toEqual(['wait']);
  expect(JSON.stringify(events)).not.toContain('never');

  // A result that the scenario does not expect ends it at that step.
  child.stdin.write(say('last'));
  expect(await exit).toBe(70);
  expect(errors()).toContain('card_create: result.ok should be true, and is false');
});

const geminiHome = () => {
  mkdirSync(join(run, 'own/.gemini'), { recursive: true });
  writeServers('own/.gemini/settings.json', { mcpServers: { evu: relay } });
  return join(run, 'own');
};
const grokHome = () => {
  const lines = mcpServerOverrides('evu', relay).filter((arg) => arg !== '-c');
  writeFileSync(join(run, 'config.toml'), lines.join('\n'));
  return run;
};

test.each<[string, () => string[], () => object, object[]]>([
  [
    'codex',
    () => ['exec', '--json', ...mcpServerOverrides('evu', relay)],
    () => ({}),
    [
      { type: 'thread.started', thread_id: { $match: '.' } },
      { type: 'item.completed', item: { type: 'mcp_tool_call', server: 'evu', tool: 'card_read' } },
      { type: 'item.completed', item: { type: 'agent_message', text: 'All done.' } },
      { type: 'turn.completed', usage: { input_tokens: 1500, cached_input_tokens: 500, output_tokens: 100 } },
    ],
  ],
  [
    'gemini',
    () => ['-p', 'go'],
    () => ({ GEMINI_CLI_HOME: geminiHome(), GEMINI_CLI_TRUST_WORKSPACE: 'true' }),
    [
      { type: 'init' },
      { type: 'tool_use', tool_name: 'mcp_evu_card_read' },
      { type: 'message', role: 'assistant', content: 'All ', delta: true },
      { type: 'result', status: 'success', stats: { input: 1000, cached: 500, output_tokens: 100, tool_calls: 2 } },
    ],
  ],
  [
    'grok',
    () => ['-p', 'go'],
    () => ({ GROK_HOME: grokHome() }),
    [
      { type: 'tool_call', toolName: 'use_tool', rawInput: { tool_name: 'evu__card_read' } },
      { type: 'usage', usage: { input_tokens: 1000 } },
      { type: 'text', data: 'All ' },
      { type: 'end', stopReason: 'end_turn', sessionId: { $match: '.' } },
    ],
  ],
  [
    'cursor-agent',
    () => ['--print', 'go'],
    () => writeServers('.cursor/mcp.json', { mcpServers: { evu: relay } }) && {},
    [
      { type: 'system', subtype: 'init' },
      { type: 'tool_call', subtype: 'completed', tool_call: { mcpToolCall: { args: { toolName: 'card_read' } } } },
      { type: 'result', subtype: 'success', result: 'All done.', usage: { inputTokens: 1000, cacheReadTokens: 500 } },
    ],
  ],
  [
    'evu-agent',
    () => {
      const { command: program, args: rest, env: environment } = relay;
      const mcp = { evu: { type: 'local', command: [program, ...rest], environment } };
      return ['--headless', '--mcp-config', writeServers('mcp.json', { mcp })];
    },
    () => ({}),
    [{ type: 'system' }, { type: 'result', result: 'All done.', credits: 2.2 }],
  ],
])('%s plays the same turn in its own words', async (name, flags, env, expected) => {
  const { child, events, exit, errors } = play(name, flags(), { maestro: [steps] }, env());
  child.stdin.end(name === 'evu-agent' ? say('go') : 'go');
  expect([await exit, errors()]).toEqual([0, '']);
  const isThere = (part: object) => events.some((event) => differenceOf(part, event) === null);
  expect(expected.filter((part) => !isThere(part))).toEqual([]);
  expect(readFileSync(join(run, 'log'), 'utf8')).toContain('"event":"prompt"');
});

test('codex goes on with a thread that it knows, and with no other', async () => {
  const script = { codex: [[{ say: 'one' }], [{ say: 'two' }]] };
  const first = play('codex', ['exec', '--json'], script);
  first.child.stdin.end('go');
  expect(await first.exit).toBe(0);
  const thread = first.events[0]!.thread_id as string;
  const second = play('codex', ['exec', 'resume', thread, '--json', '-m', 'gpt-6-sol', 'and on'], script);
  expect(await second.exit).toBe(0);
  expect(second.events.map(({ item }) => item?.text)).toContain('two');
  const lost = play('codex', ['exec', 'resume', 'lost', '--json', 'go'], script);
  expect([await lost.exit, lost.errors()]).toEqual([1, expect.stringContaining('no rollout found for thread')]);
});

test('a failed turn: one JSON object, and an exit code', async () => {
  const { child, events, exit, errors } = play('claude', ['-p', '--output-format', 'json'], {
    claude: [[{ error: '429 rate limit' }, { say: 'never' }]],
  });
  child.stdin.end('draft');
  expect([await exit, errors()]).toEqual([1, '429 rate limit\n']);
  expect(events).toEqual([expect.objectContaining({ type: 'result', is_error: true, result: '429 rate limit' })]);
});

test('the web services answer as the scenario says at that moment', async () => {
  const file = join(run, 'script.json');
  const answer = (status: number, body: unknown) =>
    writeFileSync(
      file,
      JSON.stringify({ services: { '/usage': { status, headers: { 'retry-after': '120' }, body } } }),
    );
  answer(429, 'busy');
  const { url, requests, close } = await startFakeServices(file);
  const ask = () => fetch(`${url}/usage?of=me`, { headers: { authorization: 'Bearer t' } });
  const refused = await ask();
  expect([refused.status, refused.headers.get('retry-after'), await refused.text()]).toEqual([429, '120', 'busy']);
  answer(200, { used: 12 });
  expect(await (await ask()).json()).toEqual({ used: 12 });
  expect(requests.map(({ path, authorization }) => [path, authorization])).toEqual(
    Array(2).fill(['/usage', 'Bearer t']),
  );
  close();
});

test.each([
  [{ a: 1 }, { a: 1, b: 2 }, null],
  [{ a: null }, {}, null],
  [{ a: { $match: '^x.z$' } }, { a: 'xyz' }, null],
  [{ a: [{ b: 1 }] }, { a: [{ b: 1 }, {}] }, 'result.a'],
  [{ a: { b: 1 } }, { a: { b: '1' } }, 'result.a.b'],
])('%j against %j', (expected, actual, place) => {
  expect(differenceOf(expected, actual)?.split(' ')[0] ?? null).toBe(place);
});
