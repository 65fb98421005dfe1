import { readFileSync } from 'node:fs';
import type { McpServer } from '../mcp.ts';
import type { Question } from '../scenario.ts';
import type { Tell } from '../turn.ts';

/** How one CLI is configured, and how it shows its work. */
export interface Dialect {
  /** What its screen shows when it waits for a prompt, and while it works. */
  composer: string;
  busy: string;
  /** What it asks when a scenario has it ask for trust; answered by a single key. */
  gate?: string;
  /** What stands before the typed text in its input line. */
  mark?: string;
  menu?: MenuStyle;
  /** Whether a prompt that is stopped before its first answer comes back into the input line. */
  returnsStoppedPrompt?: boolean;
  /** Asked by itself before the first screen. The choice "No, exit" ends it. */
  firstQuestions?(args: readonly string[]): Question[];
  /** Answers a command on the screen alone, without a turn. */
  command?(text: string): string | undefined;
  servers(args: readonly string[]): Record<string, McpServer>;
  /** Writes down what happens in a pane. */
  files?(args: readonly string[]): Tell;
  stream(args: readonly string[]): Stream;
}

export interface MenuStyle {
  pointer: string;
  /** Without one, the menu stands in a box. */
  hint?: string;
}

/** A run without a terminal. */
export interface Stream {
  /** Without it, all of the standard input is one prompt. */
  prompt?: string;
  /** Prompts come as JSON lines, one turn each. */
  takesMessages?: boolean;
  /** Tools that it would remove by their name, and the names under which it must be offered them. */
  ownNames?: Record<string, string>;
  tell: Tell;
}

export const title = (text: string) => `\x1b]0;${text}\x07`;

/** Drawn over itself: like the real ones, it pushes what was shown during the turn out of sight, yet fits narrow panes. */
const RULE = `${'─'.repeat(24)}\r`.repeat(9);
export const box = (content: string) => `${RULE}\n${content}\n${RULE}\n`;

/** An object of a JSON file; empty when it is not there. */
export const objectInFile = <T>(path: string | undefined, key: string): Record<string, T> => {
  try {
    return ((JSON.parse(readFileSync(path!, 'utf8')) as Record<string, unknown>)[key] ?? {}) as Record<string, T>;
  } catch {
    return {};
  }
};

export interface ServerEntry {
  command: string;
  args?: string[];
  env?: Record<string, string>;
  url?: string;
  httpUrl?: string;
  headers?: Record<string, string>;
}

/** The `mcpServers` of a JSON file, in the form of any of the CLIs that have one. */
export const serversInFile = (path: string | undefined): Record<string, McpServer> =>
  Object.fromEntries(
    Object.entries(objectInFile<ServerEntry>(path, 'mcpServers')).map(([name, entry]) => {
      const url = entry.url ?? entry.httpUrl;
      return [name, url ? { url, headers: entry.headers ?? {} } : entry];
    }),
  );

/** The smallest PNG there is. */
export const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
