import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { lineSplitter } from '@halvek/shared/lines';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { z } from 'zod';
import { McpBridge, type BridgeState } from './bridge.ts';
import { defineTool, fail } from './tool.ts';

const waits = vi.fn<(aborted: boolean) => void>();
const said = vi.fn<BridgeState['announceVoice']>();
const active = vi.fn<BridgeState['noteMissionActivity']>();
let isAvailable = true;

const tools = [
  defineTool({
    name: 'echo',
    title: 'Echo',
    description: 'Gives back what it gets.',
    input: z.object({ text: z.string(), times: z.int().default(1), deep: z.object({ n: z.number() }).optional() }),
    handler: ({ text, times }, { missionId, paneId }) => ({ ok: true, text: text.repeat(times), missionId, paneId }),
    callers: 'both',
    available: () => isAvailable,
  }),
  defineTool({
    name: 'wait',
    title: 'Wait',
    description: 'Waits until nobody waits for it.',
    input: z.object({}),
    handler: async (_, { signal }) => {
      waits(false);
      await new Promise((resolve) => signal!.addEventListener('abort', resolve));
      waits(true);
      return { ok: true };
    },
  }),
  defineTool({
    name: 'picture',
    title: 'Picture',
    description: 'An image.',
    input: z.object({ mimeType: z.string() }),
    handler: ({ mimeType }) => ({ ok: true, mcpImage: { data: 'aGk=', mimeType } }),
  }),
  defineTool({
    name: 'mission_finish',
    title: 'Finish',
    description: 'Refuses, or breaks.',
    input: z.object({ summary: z.string().optional() }),
    handler: ({ summary }) => {
      if (!summary) throw new Error('broken');
      return summary === 'early' ? fail('OPEN_CARDS', 'Not yet.') : { ok: true };
    },
  }),
  ...(['pilot', 'halvek', 'bot'] as const).map((callers) =>
    defineTool({
      name: `for_${callers}`,
      title: '',
      description: '',
      input: z.object({}),
      handler: () => ({ ok: true }),
      callers,
      [callers]: true,
    }),
  ),
];

const bridge = new McpBridge(
  {
    get: () => ({ settings: { maestroVoiceEnabled: true }, tasks: [], boardCards: [], boardColumns: [] }),
    announceVoice: said,
    noteMissionActivity: active,
  },
  { tools: () => tools },
);
beforeAll(() => bridge.start());
afterAll(() => bridge.stop());
beforeEach(() => void vi.clearAllMocks());

const connect = async ([command, ...args]: string[]) => {
  const client = new Client({ name: 'agent', version: '1' });
  onTestFinished(() => client.close());
  await client.connect(new StdioClientTransport({ command: command!, args, env: bridge.serverEnv() }));
  return client;
};

const contentOf = async (client: Client, name: string, args: Record<string, unknown>) => {
  const { content, isError } = await client.callTool({ name, arguments: args });
  const [text, ...images] = content as { type: string; text: string }[];
  return { ...JSON.parse(text!.text), ...(isError ? { isError } : {}), ...(images.length > 0 ? { images } : {}) };
};

test('an agent lists and calls the tools that its relay may use', async () => {
  const maestro = await connect(bridge.serverCommand('m1'));
  const { tools: listed } = await maestro.listTools();
  expect(listed.map(({ name }) => name)).toEqual(['echo', 'wait', 'picture', 'mission_finish']);
  expect(listed[0]).toMatchObject({
    description: 'Echo. Gives back what it gets.',
    inputSchema: { type: 'object', required: ['text'], properties: { times: { default: 1 } } },
  });

  const text = 'ação\u2028🙂 '; // line ends for some, but not for us
  expect(await contentOf(maestro, 'echo', { text, times: 40_000 })).toEqual({
    ok: true,
    text: text.repeat(40_000),
    missionId: 'm1',
    paneId: null,
  });
  expect(await contentOf(maestro, 'picture', { mimeType: 'image/png' })).toEqual({
    ok: true,
    images: [{ type: 'image', data: 'aGk=', mimeType: 'image/png' }],
  });
  expect(await contentOf(maestro, 'picture', { mimeType: 'image/svg+xml' })).toEqual({ ok: true });
  expect(await contentOf(maestro, 'mission_finish', { summary: 'early' })).toMatchObject({ code: 'OPEN_CARDS' });
  expect(await contentOf(maestro, 'for_pilot', {})).toEqual({
    ok: false,
    isError: true,
    message: expect.stringContaining('[EXECUTOR_ONLY] Tool "for_pilot"'),
  });
});

test('a cancelled call is told so, and holds back no other', async () => {
  const maestro = await connect(bridge.serverCommand('m1'));
  const cancel = new AbortController();
  const waiting = maestro.callTool({ name: 'wait' }, undefined, { signal: cancel.signal });
  await expect.poll(() => waits).toHaveBeenCalledWith(false);
  expect(await contentOf(maestro, 'echo', { text: 'a' })).toMatchObject({ text: 'a' });
  expect(waits).not.toHaveBeenCalledWith(true);
  cancel.abort();
  await expect(waiting).rejects.toThrow('abort');
  await expect.poll(() => waits).toHaveBeenCalledWith(true);

  waits.mockClear();
  maestro.callTool({ name: 'wait' }).catch(() => {});
  await expect.poll(() => waits).toHaveBeenCalledWith(false);
  await maestro.close();
  await expect.poll(() => waits).toHaveBeenCalledWith(true);
});

/** Sends lines as anything on this machine could that finds the socket. */
const send = async (...frames: unknown[]) => {
  const socket = createConnection(bridge.serverCommand()[3]!).setEncoding('utf8');
  onTestFinished(() => void socket.destroy());
  const replies: Record<string, unknown>[] = [];
  socket.on(
    'data',
    lineSplitter((line) => replies.push(JSON.parse(line))),
  );
  for (const frame of frames) socket.write(`${typeof frame === 'string' ? frame : JSON.stringify(frame)}\n`);
  const last = (frames.at(-1) as { id: number }).id;
  await expect.poll(() => replies.map(({ id }) => id)).toContain(last);
  return replies;
};
const tokenOf = (command: string[]) => command[5];

const maestro = { missionId: 'm1', token: tokenOf(bridge.serverCommand('m1')) };
const pilot = { paneId: 'p1', token: tokenOf(bridge.serverCommandForPane('p1')) };
const halvek = { halvek: true, token: tokenOf(bridge.serverCommandForHalvek()) };
const bot = { botId: 'b1', token: tokenOf(bridge.serverCommandForBot('b1')) };
const webBot = { botId: 'b1', server: 'evu-web', token: tokenOf(bridge.serverCommandForWeb('b1')) };

test.each([
  ['UNKNOWN_TOOL', maestro, 'nothing', {}, 'Tool "nothing" does not exist.'],
  ['EXECUTOR_ONLY', maestro, 'for_pilot', {}],
  ['HALVEK_ONLY', maestro, 'for_halvek', {}],
  ['BOT_ONLY', maestro, 'for_bot', {}],
  ['MAESTRO_ONLY', pilot, 'wait', {}],
  ['HALVEK_DENIED', halvek, 'wait', {}],
  ['BOT_DENIED', bot, 'wait', {}, 'Tool "wait" is not available on the "evu-bots" server of a bot session.'],
  ['BOT_DENIED', webBot, 'for_bot', {}],
  ['TOOL_ERROR', maestro, 'mission_finish', {}, 'broken'],
  ['BAD_ARGS', pilot, 'echo', { deep: { n: 'x' } }, expect.stringMatching(/^text: .+; deep\.n: /)],
  ['UNAUTHORIZED', { ...maestro, token: 'short' }, 'echo', {}, 'Invalid token.'],
  // An agent knows the token of its own relay, but cannot speak as another with it.
  ['UNAUTHORIZED', { ...maestro, token: pilot.token }, 'echo', {}],
  ['UNAUTHORIZED', { ...pilot, paneId: 'p2' }, 'echo', {}],
  ['UNAUTHORIZED', { ...pilot, botId: 'b1', server: 'evu-web' }, 'for_bot', {}],
  ['UNAUTHORIZED', { ...bot, server: 'evu-desktop' }, 'for_bot', {}],
  ['UNAUTHORIZED', { token: pilot.token }, 'echo', {}],
])('%s for %o on %s %j', async (code, identity, name, args, message: unknown = expect.any(String)) => {
  const frame = { id: 7, method: 'callTool', ...identity, params: { name, arguments: args } };
  expect(await send(frame)).toEqual([{ id: 7, ok: false, code, message }]);
});

test('what is no request gets no answer, and the connection goes on', async () => {
  const frame = { id: 1, method: 'callTool', ...maestro };
  const replies = await send('{', { ...frame, id: 'x' }, { ...frame, token: undefined }, '', { ...frame, id: 2 });
  expect(replies).toEqual([{ id: 2, ok: false, code: 'UNKNOWN_TOOL', message: 'Tool "" does not exist.' }]);
});

test('a tool that has gone since the listing is refused', async () => {
  isAvailable = false;
  onTestFinished(() => void (isAvailable = true));
  const [listed, called] = await send(
    { id: 1, method: 'listTools', ...pilot },
    { id: 2, method: 'callTool', ...pilot, params: { name: 'echo' } },
  );
  expect(listed!['result']).toMatchObject([{ name: 'for_pilot' }]);
  expect(called).toMatchObject({ code: 'TOOL_UNAVAILABLE' });
});

test('calls of a mission count as its activity, and the maestro is heard', async () => {
  const finish = { method: 'callTool', params: { name: 'mission_finish', arguments: { summary: 'Pronto' } } };
  await send({ id: 1, method: 'listTools', ...maestro });
  await send({ id: 1, ...finish, ...halvek });
  expect(active).not.toHaveBeenCalled();
  await send({ id: 1, ...finish, ...pilot });
  expect(active).toHaveBeenLastCalledWith({ missionId: null, paneId: 'p1' });
  expect(said).not.toHaveBeenCalled();
  await send({ id: 1, ...finish, ...maestro });
  expect(said).toHaveBeenCalledWith('m1', 'Pronto', 'final');
});

test.skipIf(process.platform === 'win32')(
  'only its owner reaches the socket, and it goes with the bridge, whoever is connected',
  async () => {
    const mask = process.umask();
    const other = new McpBridge({} as never, { tools: () => [] });
    await other.start();
    expect(process.umask()).toBe(mask);
    const path = other.serverCommand()[3]!;
    expect(statSync(path).mode & 0o777).toBe(0o600);
    const socket = createConnection(path);
    await new Promise((resolve) => socket.once('connect', resolve));
    await other.stop();
    expect(() => statSync(path)).toThrow('ENOENT');
    await other.stop();
  },
);

test('at the end of the app, agents hear nothing of their calls until they have ended', async () => {
  const state: BridgeState = { get: vi.fn<BridgeState['get']>(), announceVoice: said, noteMissionActivity: active };
  const ending = new McpBridge(state, { tools: () => tools });
  await ending.start();
  const command = ending.serverCommand('m1');
  const socket = createConnection(command[3]!);
  const heard = vi.fn<(event: unknown) => void>();
  socket.on('data', heard).on('close', heard);
  const call = { id: 1, method: 'callTool', missionId: 'm1', token: command[5], params: { name: 'wait' } };
  socket.write(`${JSON.stringify(call)}\n`);
  await expect.poll(() => waits.mock.calls).toEqual([[false]]);
  const agents = Promise.withResolvers<void>();
  const stopped = ending.stop(agents.promise);
  await expect.poll(() => waits.mock.calls).toEqual([[false], [true]]);
  socket.write(`${JSON.stringify({ ...call, id: 2 })}\n`);
  await new Promise(setImmediate);
  expect(heard).not.toHaveBeenCalled();
  agents.resolve();
  await stopped;
  await expect.poll(() => heard.mock.calls).toEqual([[false]]); // closed without a word
  expect(waits).toHaveBeenCalledTimes(2);
});

test('the socket of a killed app goes with the next start, and that of a running one stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bridge-'));
  vi.stubEnv('TMPDIR', folder);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  const state: BridgeState = { get: vi.fn<BridgeState['get']>(), announceVoice: said, noteMissionActivity: active };
  const [running, next] = [new McpBridge(state, { tools: () => [] }), new McpBridge(state, { tools: () => [] })];
  await running.start();
  const stale = join(folder, 'evu-mcp-0123456789ab.sock');
  const leave = `require('net').createServer().listen(${JSON.stringify(stale)}, () => process.kill(process.pid, 9))`;
  expect(() => execFileSync(process.execPath, ['-e', leave])).toThrow('Command failed');
  expect(existsSync(stale)).toBe(true);

  await next.start();
  await expect.poll(() => existsSync(stale)).toBe(false);
  expect(existsSync(running.serverCommand()[3]!)).toBe(true);
  await Promise.all([running.stop(), next.stop()]);
});
