/** What all CLIs tell of a turn, each in its own dialect. */
import { cutText } from '@halvek/shared/values';
import { countOf, isObject, type JsonObject } from '../../common/jsonFields.ts';

export interface Tokens {
  /** Without what was read from the provider's prompt cache. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

export type StreamEvent =
  | { kind: 'delta'; text: string }
  | { kind: 'tool'; name: string; input: unknown }
  /** To add: no token is told twice. */
  | { kind: 'usage'; tokens: Tokens }
  /** The provider is busy, and the CLI will ask it again. */
  | { kind: 'retry'; afterSec: number }
  /** A complaint that may explain a later failure. */
  | { kind: 'noise'; text: string }
  | TurnResult;

export interface TurnResult {
  kind: 'result';
  /** The CLI's own reason; null when the turn has succeeded. */
  failure: string | null;
  /** The whole answer, for a CLI that may not have streamed it. */
  text?: string | undefined;
  costUsd?: number | undefined;
  credits?: number | undefined;
}

/** Reads the events of one process. Shapes that it does not know give nothing. */
export type Reader = (event: JsonObject) => StreamEvent[];

export const NO_TOKENS: Tokens = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

const fieldwise = (a: Tokens, b: Tokens, join: (a: number, b: number) => number): Tokens => ({
  input: join(a.input, b.input),
  output: join(a.output, b.output),
  cacheRead: join(a.cacheRead, b.cacheRead),
  cacheWrite: join(a.cacheWrite, b.cacheWrite),
});

export const addUsage = (a: Tokens, b: Tokens | null): Tokens => fieldwise(a, b ?? NO_TOKENS, (x, y) => x + y);

export const unlessEmpty = (tokens: Tokens): Tokens | null => (Object.values(tokens).some(Boolean) ? tokens : null);

/** What a total holds beyond what was counted already. */
export const remainder = (total: Tokens | null, counted: Tokens | null): Tokens | null =>
  total && counted ? unlessEmpty(fieldwise(total, counted, (x, y) => Math.max(0, x - y))) : total;

/** As Claude Code and Grok write it. */
export const readUsage = (usage: unknown): Tokens | null =>
  isObject(usage)
    ? {
        input: countOf(usage['input_tokens']),
        output: countOf(usage['output_tokens']),
        cacheRead: countOf(usage['cache_read_input_tokens']),
        cacheWrite: countOf(usage['cache_creation_input_tokens']),
      }
    : null;

export const delta = (text: string | undefined): StreamEvent[] => (text ? [{ kind: 'delta', text }] : []);
export const used = (tokens: Tokens | null): StreamEvent[] =>
  tokens && unlessEmpty(tokens) ? [{ kind: 'usage', tokens }] : [];

export const shorten = (text: string, max: number): string => (text.length > max ? `${cutText(text, max)}…` : text);

const TELLING_FIELDS = ['paneId', 'branch', 'title', 'key', 'missionId', 'prompt', 'message'];

/** The most telling part of a tool call's arguments. */
export const describeInput = (input: unknown): string => {
  if (typeof input === 'string') return shorten(input.split('\n', 1)[0]!, 60);
  if (!isObject(input)) return '';
  const telling = TELLING_FIELDS.map((name) => input[name]).find((value) => typeof value === 'string');
  return telling === undefined ? Object.keys(input).slice(0, 3).join(', ') : shorten(telling, 60);
};

/** Each CLI puts a tool's server before its name, in a way of its own. */
export const withoutServer = (tool: string, servers: readonly string[]): string => {
  const named = tool.replace(/^mcp[_-]+/, '');
  const server = servers.toSorted((a, b) => b.length - a.length).find((name) => named.startsWith(name));
  return (server && /^[_:-]+(.+)/.exec(named.slice(server.length))?.[1]) || tool;
};
