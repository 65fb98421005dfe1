/** Reaches the tools of the configured servers, with the client library that real CLIs use as well. */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { setTimeout as sleep } from 'node:timers/promises';
import { type McpStep, saveValue, stop, withSaved } from './scenario.ts';

export type McpServer =
  | { command: string; args?: string[]; env?: Record<string, string> }
  | { url: string; headers?: Record<string, string> };

/** Tools may wait for panes; the library's own limit is a minute. */
const CALL_MS = 700_000;
const POLL_MS = 200;

type Json = Record<string, unknown>;

export class McpServers {
  readonly #servers: Readonly<Record<string, McpServer>>;
  readonly #clients = new Map<string, Promise<Client>>();

  readonly #cli: string;
  readonly #ownNames: Readonly<Record<string, string>>;

  constructor(cli: string, servers: Readonly<Record<string, McpServer>>, ownNames: Record<string, string> = {}) {
    this.#cli = cli;
    this.#ownNames = ownNames;
    this.#servers = servers;
  }

  /** The server that a step means: the app's own has one name for a maestro, one for a pane and one for a bot. */
  nameFor({ server }: McpStep): string {
    return server ?? ['evu', 'evu-board', 'evu-bots'].find((name) => name in this.#servers) ?? 'evu';
  }

  /** Answers the text of the result, once it is as expected. */
  async call(step: McpStep, signal: AbortSignal): Promise<{ ok: boolean; text: string }> {
    const args = withSaved(step.args ?? {}) as Json;
    const until = Date.now() + (step.within ?? 0);
    for (;;) {
      const { text, value } = await this.#callOnce(this.nameFor(step), step.mcp, args, signal);
      const difference = differenceOf(withSaved({ ok: true, ...step.expect }), value);
      if (!difference) {
        for (const [name, path] of Object.entries(step.save ?? {})) saveValue(name, valueAt(value, path));
        return { ok: value['ok'] !== false, text };
      }
      if (Date.now() >= until) stop(`${step.mcp}: ${difference}`, { args, got: value });
      await sleep(POLL_MS, undefined, { signal });
    }
  }

  async #callOnce(
    server: string,
    name: string,
    args: Json,
    signal: AbortSignal,
  ): Promise<{ text: string; value: Json }> {
    const client = await this.#connect(server);
    if (name === 'tools/list') {
      const { tools } = await client.listTools();
      const value = {
        ok: true,
        count: tools.length,
        tools: Object.fromEntries(tools.map((tool) => [tool.name, true])),
      };
      return { text: JSON.stringify(value), value };
    }
    const ownName = this.#ownNames[name];
    if (ownName && !(await client.listTools()).tools.some((tool) => tool.name === ownName))
      stop(`no tool "${ownName}"`);
    const callTool = async () =>
      (await this.#connect(server)).callTool({ name: ownName ?? name, arguments: args }, undefined, {
        signal,
        timeout: CALL_MS,
      });
    const result = await callTool().catch((error) => {
      if (this.#clients.has(server)) throw error;
      return callTool(); // the server has ended under the call
    });
    const text = (result.content as { text?: string }[]).map((part) => part.text ?? '').join('');
    const ok = result.isError !== true;
    try {
      const value: unknown = JSON.parse(text);
      return { text, value: { ok, ...(Array.isArray(value) ? { list: value } : (value as Json)) } };
    } catch {
      return { text, value: { ok, text } };
    }
  }

  #connect(name: string): Promise<Client> {
    const known = this.#clients.get(name);
    if (known) return known;
    const server = this.#servers[name];
    if (!server) return stop(`no server "${name}" is configured`, { configured: Object.keys(this.#servers) });
    const client = connect(this.#cli, server).catch((error: Error) =>
      stop(`server "${name}" does not start: ${error.message}`),
    );
    this.#clients.set(name, client);
    void client.then((connected) => (connected.onclose = () => this.#clients.delete(name))); // a new one for the next call
    return client;
  }

  async close(): Promise<void> {
    for (const client of this.#clients.values()) await (await client).close();
  }
}

const connect = async (cli: string, server: McpServer): Promise<Client> => {
  const sdk = await import('@modelcontextprotocol/sdk/client/index.js'); // slow to load, and seldom needed
  const client = new sdk.Client({ name: `${cli}-mcp-client`, version: '1.0.0' });
  if ('url' in server) {
    const { StreamableHTTPClientTransport } = await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
    const requestInit = { headers: server.headers ?? {} };
    const transport = new StreamableHTTPClientTransport(new URL(server.url), { requestInit });
    await client.connect(transport as Parameters<Client['connect']>[0]);
  } else {
    const { StdioClientTransport } = await import('@modelcontextprotocol/sdk/client/stdio.js');
    const env = { ...(process.env as Record<string, string>), ...server.env };
    await client.connect(new StdioClientTransport({ ...server, env, stderr: 'inherit' }));
  }
  return client;
};

/** Follows "cards.0.id". */
export const valueAt = (value: unknown, path: string): unknown =>
  path.split('.').reduce<unknown>((at, key) => (at as Json | undefined)?.[key], value);

/**
 * Where `actual` lacks something that `expected` names; null when nothing does. Objects may hold more, lists not. Null
 * means that nothing is there, and `{ "$match": "…" }` a text that fits the expression.
 */
export const differenceOf = (expected: unknown, actual: unknown, path = 'result'): string | null => {
  const differs = () => `${path} should be ${JSON.stringify(expected)}, and is ${JSON.stringify(actual)}`;
  if (expected === null) return actual === null || actual === undefined ? null : differs();
  if (typeof expected !== 'object') return expected === actual ? null : differs();
  if ('$match' in expected) return new RegExp(String(expected.$match)).test(String(actual)) ? null : differs();
  if (typeof actual !== 'object' || actual === null) return differs();
  if (Array.isArray(expected) && expected.length !== (actual as unknown[]).length) return differs();
  for (const [key, member] of Object.entries(expected)) {
    const difference = differenceOf(member, (actual as Json)[key], `${path}.${key}`);
    if (difference) return difference;
  }
  return null;
};
