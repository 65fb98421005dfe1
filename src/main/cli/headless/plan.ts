/** How an agent CLI is run without a terminal: one that may read and call tools, but changes no file and runs no command. */
import { isOurRelay, type McpServerSpec } from '@halvek/adapters/mcp';
import type { JsonObject } from '../../common/jsonFields.ts';
import { run } from '../../common/run.ts';
import type { Reader } from './events.ts';

export interface PlanOptions {
  /** Who runs it: names its private folder. */
  role: string;
  /** The standing instructions. */
  prompt: string;
  servers: Readonly<Record<string, McpServerSpec>>;
  /** What lies in the folder, for a CLI that would else list what git ignores as well. */
  overview?: readonly string[] | undefined;
  /** A tool of ours as "server__tool", for a CLI that needs to be shown how to call one. */
  exampleTool: string;
  cwd: string;
  /** That folder was made for this run, and is closed to other users. */
  ownsFolder?: boolean;
  /** Folders with files that the texts may name, which it is to read too. */
  fileStores?: readonly string[];
  /** null: the CLI's default. */
  model: string | null;
  /** Beside the app's own. */
  env: Readonly<Record<string, string>>;
  /** By Claude Code's names. Denying "WebSearch" takes the web from every CLI. */
  deniedTools?: readonly string[];
  /** Beside those that read. */
  allowedTools?: readonly string[];
  /** The run also gets the servers and further tools that the user has set up for this CLI. */
  keepsUserSetup?: boolean;
  /** For every process. */
  args?: readonly string[];
}

interface Plan {
  /** The CLI's name in messages. */
  label: string;
  command: string;
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** Holds the relay's token: release it with `releaseConfigDir` once the CLI has ended. */
  configDir: string;
  createReader(): Reader;
}

/** One process takes all messages, as JSON lines, and keeps the conversation. */
export interface StreamPlan extends Plan {
  kind: 'stream';
  args: readonly string[];
  mcpConfigPath: string;
}

/** A process for each message, which resumes the conversation by its id. */
export interface OneShotPlan extends Plan {
  kind: 'oneshot';
  /** `sessionId` is null for a new conversation. */
  turn: (sessionId: string | null, text: string, imagePaths?: readonly string[]) => Launch;
  sessionIdOf: (event: JsonObject) => string | null;
  /** It can't go on with a conversation: each turn begins a new one, and has to tell what was said. */
  forgets?: true;
  /** Deletes a conversation from the user's list. Never fails. */
  forget?(sessionId: string): Promise<unknown>;
}

export interface Launch {
  args: readonly string[];
  /** null when the text stands in the arguments. */
  stdinText: string | null;
}

export const WEB_TOOLS: readonly string[] = ['WebSearch', 'WebFetch'];
export const isOffline = ({ deniedTools = [] }: PlanOptions): boolean => deniedTools.includes('WebSearch');

/** Longer than our longest tool call, which waits ten minutes. */
export const TOOL_TIMEOUT_SEC = 900;

export const modelArgs = (flag: string, { model }: PlanOptions): string[] => (model ? [flag, model] : []);

/** No argument can hold one. */
export const withoutNul = (text: string): string => text.replaceAll('\0', '');

/** Claude Code and Gemini CLI would run a text that begins with a slash, such as "/clear". */
export const asNoCommand = (text: string): string => text.replace(/^\//, ' /');

/** For a preamble: `the "evu" server`. */
export const ourServersIn = ({ servers }: PlanOptions): string => {
  const names = Object.keys(servers).filter(isOurRelay);
  return `the ${names.map((name) => `"${name}"`).join(', ')} server${names.length > 1 ? 's' : ''}`;
};

/** A CLI that starts for the first time may unpack itself before it answers. */
export const VERSION_PROBE_MS = 20_000;

/** What the CLI says of its version; null when it is not there or fails. */
export const probeVersion = async (command: string): Promise<string | null> => {
  const { ok, stdout } = await run(command, ['--version'], { timeoutMs: VERSION_PROBE_MS });
  return ok ? stdout.trim() : null;
};
