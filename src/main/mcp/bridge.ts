/** Serves the tools to the relays that agents start, over a local socket. */
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { chmod, rm } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { once } from 'node:events';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { lineSplitter } from '@halvek/shared/lines';
import {
  RelayFrame,
  type BridgeAnswer,
  type BridgeReply,
  type ListedTool,
  type RelayIdentity,
} from '@halvek/shared/relayProtocol';
import { z } from 'zod';
import { accessRefusal, allowedFor, BOT_MCP_SERVERS, isBotMcpServerName, type BotMcpServerName } from './access.ts';
import { narrateToolCall, type NarrationState } from './narration.ts';
import { RelayTokens } from './relayToken.ts';
import { removeStaleSockets } from './staleSockets.ts';
import { fail, type ToolCallContext, type ToolDefinition } from './tool.ts';

export type BridgeState = NarrationState & {
  noteMissionActivity(caller: Pick<ToolCallContext, 'missionId' | 'paneId'>): void;
};

type Options = {
  /** The tools, in the order in which agents see them; built when the bridge starts. */
  tools: () => readonly ToolDefinition[];
  relay?: string; // path of the relay's program; its source by default
};

/**
 * Makes a desktop runtime run a script instead of the app that it belongs to. Node, which runs the app today, always
 * does; programs that start the app's executable for a script set it all the same.
 */
const SCRIPT_SWITCH = 'ELECTRON_RUN_AS_NODE';

const RELAY = fileURLToPath(new URL('../../mcp-relay/main.ts', import.meta.url));
/** No call of an agent comes near this. */
const MOST_FRAME_UNITS = 32 * 1024 * 1024;
const isWindows = process.platform === 'win32';

export class McpBridge {
  readonly #state: BridgeState;
  readonly #options: Options;
  readonly #tokens = new RelayTokens();
  readonly #address: string;
  /** With what cancels their calls. */
  readonly #connections = new Map<Socket, () => void>();
  readonly #inputSchemas = new WeakMap<ToolDefinition, Record<string, unknown>>();
  #tools = new Map<string, ToolDefinition>();
  #server: Server | null = null;
  #isSilent = false;
  #strangerNoted = false;

  constructor(state: BridgeState, options: Options) {
    this.#state = state;
    this.#options = options;
    const name = `evu-mcp-${randomBytes(6).toString('hex')}`;
    // The temporary folder, as the path of a socket must stay below some 104 bytes.
    this.#address = isWindows ? `\\\\.\\pipe\\${name}` : join(tmpdir(), `${name}.sock`);
  }

  async start(): Promise<void> {
    this.#tools = new Map(this.#options.tools().map((tool) => [tool.name, tool]));
    const server = createServer((socket) => this.#serve(socket));
    if (isWindows) {
      await once(server.listen(this.#address), 'listening');
    } else {
      await rm(this.#address, { force: true }).catch(() => {});
      process.once('exit', this.#removeSocket); // the app may end without stopping us, such as while it starts
      // The file is there as soon as listen() returns. The mask holds for the whole process, so it goes back at once.
      const mask = process.umask(0o177);
      try {
        server.listen(this.#address);
      } finally {
        process.umask(mask);
      }
      await once(server, 'listening');
      await chmod(this.#address, 0o600);
      removeStaleSockets(tmpdir(), /^evu-mcp-[\da-f]{12}\.sock$/).catch((error) =>
        console.warn('[mcp] old sockets stay:', error),
      );
    }
    this.#server = server;
  }

  /**
   * Cancels all calls. An agent whose connection closes takes its call for failed, and asks its model once more what to do, at
   * the person's cost: those that are about to end hear nothing until they have.
   */
  async stop(agentsGone?: Promise<unknown>): Promise<void> {
    const server = this.#server;
    this.#server = null;
    if (!server) return;
    const closed = once(server, 'close');
    server.close();
    this.#isSilent = true;
    for (const cancelCalls of this.#connections.values()) cancelCalls();
    await agentsGone;
    for (const socket of this.#connections.keys()) socket.destroy(); // the server closes after its last connection
    await closed;
    if (isWindows) return;
    process.off('exit', this.#removeSocket);
    this.#removeSocket();
  }

  readonly #removeSocket = (): void => {
    try {
      rmSync(this.#address, { force: true });
    } catch {
      // A socket's file that stays is of no use to anybody, and in nobody's way.
    }
  };

  /** The tools that a caller sees. */
  manifest(context: ToolCallContext): ListedTool[] {
    return [...this.#tools.values()]
      .filter((tool) => allowedFor(tool, context) && (tool.available?.(context) ?? true))
      .map((tool) => ({
        name: tool.name,
        title: tool.title,
        description: tool.description,
        inputSchema: this.#inputSchema(tool),
      }));
  }

  tool(name: string): ToolDefinition | undefined {
    return this.#tools.get(name);
  }

  tokenMatches(candidate: string, identity: RelayIdentity = {}): boolean {
    return this.#tokens.matches(candidate, identity);
  }

  serverCommand(missionId?: string): string[] {
    return missionId === undefined ? this.#command({}) : this.#command({ missionId }, '--mission', missionId);
  }

  /** The mission is not named: it is that of the pane. */
  serverCommandForPane(paneId: string): string[] {
    return this.#command({ paneId }, '--pane', paneId);
  }

  serverCommandForHalvek(): string[] {
    return this.#command({ halvek: true }, '--halvek');
  }

  serverCommandForBot(botId: string): string[] {
    return this.#command({ botId }, '--bot', botId);
  }

  serverCommandForWeb(botId: string): string[] {
    return this.#botServerCommand(botId, BOT_MCP_SERVERS.web);
  }

  serverCommandForMedia(botId: string): string[] {
    return this.#botServerCommand(botId, BOT_MCP_SERVERS.media);
  }

  serverCommandForDesktop(botId: string): string[] {
    return this.#botServerCommand(botId, BOT_MCP_SERVERS.desktop);
  }

  serverEnv(): Record<string, string> {
    return { [SCRIPT_SWITCH]: '1' };
  }

  #botServerCommand(botId: string, server: BotMcpServerName): string[] {
    return this.#command({ botId, server }, '--bot', botId, '--server', server);
  }

  #command(identity: RelayIdentity, ...flags: string[]): string[] {
    const relay = this.#options.relay ?? RELAY;
    return [process.execPath, relay, '--socket', this.#address, '--token', this.#tokens.for(identity), ...flags];
  }

  #inputSchema(tool: ToolDefinition): Record<string, unknown> {
    const known = this.#inputSchemas.get(tool);
    if (known) return known;
    const schema = z.toJSONSchema(tool.input, { io: 'input', unrepresentable: 'any' });
    this.#inputSchemas.set(tool, schema);
    return schema;
  }

  #serve(socket: Socket): void {
    const running = new Map<number, AbortController>();
    const cancelCalls = () => {
      for (const call of running.values()) call.abort();
    };
    this.#connections.set(socket, cancelCalls);
    socket.setEncoding('utf8');
    socket.on('error', () => socket.destroy());
    socket.on('close', () => {
      this.#connections.delete(socket);
      cancelCalls();
    });
    const read = lineSplitter((line) => {
      const frame = parseFrame(line);
      if (frame) void this.#reply(socket, running, frame);
      else this.#noteStranger();
    });
    let unfinished = 0;
    socket.on('data', (chunk: string) => {
      const end = chunk.lastIndexOf('\n');
      unfinished = end < 0 ? unfinished + chunk.length : chunk.length - end;
      if (unfinished <= MOST_FRAME_UNITS) return read(chunk);
      this.#noteStranger();
      socket.destroy();
    });
  }

  /** Once: whoever knocks a thousand times must not fill the log. */
  #noteStranger(): void {
    if (this.#strangerNoted) return;
    this.#strangerNoted = true;
    console.warn('[mcp] refused a program that is not one of our agents');
  }

  async #reply(socket: Socket, running: Map<number, AbortController>, frame: RelayFrame): Promise<void> {
    if (this.#isSilent) return;
    if (frame.method === 'cancelCall') {
      if (this.tokenMatches(frame.token, frame)) running.get(Number(frame.params?.['id']))?.abort();
      return;
    }
    const call = new AbortController();
    running.set(frame.id, call);
    const answer = await this.#answer(frame, call.signal).catch(toolError);
    running.delete(frame.id);
    if (socket.writable && !this.#isSilent) socket.write(`${toLine({ id: frame.id, ...answer })}\n`);
  }

  async #answer(frame: RelayFrame, signal: AbortSignal): Promise<BridgeAnswer> {
    if (!this.tokenMatches(frame.token, frame)) {
      this.#noteStranger();
      return fail('UNAUTHORIZED', 'Invalid token.');
    }
    const { missionId = null, paneId = null, botId = null, halvek, server = null } = frame;
    if (server !== null && !isBotMcpServerName(server)) {
      const names = 'Use "evu-bots", "evu-web", "evu-media" or "evu-desktop".';
      return fail('UNKNOWN_SERVER', `"${server}" is not an Evu MCP server. ${names}`);
    }
    const caller = botId !== null ? 'bot' : halvek ? 'halvek' : paneId !== null ? 'pilot' : 'maestro';
    const context: ToolCallContext = { caller, missionId, paneId, botId, server, signal };
    if (frame.method === 'listTools') return { ok: true, result: this.manifest(context) };

    // A maestro that calls tools is not stalled, whatever comes of the call.
    if (caller === 'maestro' || caller === 'pilot') this.#state.noteMissionActivity({ missionId, paneId });
    const name = typeof frame.params?.['name'] === 'string' ? frame.params['name'] : '';
    const tool = this.#tools.get(name);
    if (!tool) return fail('UNKNOWN_TOOL', `Tool "${name}" does not exist.`);
    if (tool.available?.(context) === false) {
      return fail(
        'TOOL_UNAVAILABLE',
        `Tool "${name}" is not available in this session — do not call it again; use the app's built-in flow instead.`,
      );
    }
    if (!allowedFor(tool, context)) return accessRefusal(tool, context);
    return this.#run(tool, frame.params?.['arguments'] ?? {}, context);
  }

  async #run(tool: ToolDefinition, input: unknown, context: ToolCallContext): Promise<BridgeAnswer> {
    const { data: args, error } = await tool.input.safeParseAsync(input);
    if (error) {
      const issues = error.issues.map((issue) => `${issue.path.join('.')}: ${issue.message}`);
      return fail('BAD_ARGS', issues.join('; '));
    }
    const result = await tool.handler(args, context);
    try {
      if (context.caller === 'maestro') narrateToolCall(this.#state, context.missionId, tool.name, args, result);
    } catch {
      // Only the spoken notice is missing then; the call has done its work.
    }
    return { ok: true, result };
  }
}

const toolError = (error: unknown) => fail('TOOL_ERROR', error instanceof Error ? error.message : String(error));

const parseFrame = (line: string): RelayFrame | undefined => {
  try {
    return RelayFrame.safeParse(JSON.parse(line)).data;
  } catch {
    return undefined; // not ours to answer: without an id nobody would know the reply
  }
};

const toLine = (reply: BridgeReply): string => {
  try {
    return JSON.stringify(reply);
  } catch (error) {
    return JSON.stringify({ id: reply.id, ...toolError(error) }); // a result that is no JSON
  }
};
