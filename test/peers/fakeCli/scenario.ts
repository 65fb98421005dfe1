/**
 * What a fake CLI does, written once for all of them in the JSON file that `FAKE_CLI_SCRIPT` names. What the roles leave
 * for each other lies in a folder beside it, so every scenario needs a file name of its own.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export type Step =
  | { say: string }
  | { think: string }
  | { tool: string; detail?: string }
  | { usage: [input: number, output: number, cacheRead?: number, cacheWrite?: number] }
  | { subAgent: [input: number, output: number] } // what a sub-agent of Claude Code uses
  | McpStep
  | { image: string } // a file name; what is there already is shown as it is
  | { error: string } // ends the turn; "API Error: 429 …" is a refusal of Claude's service
  | { ask: Question }
  | CommonStep;

/** Calls a tool of a configured server; "tools/list" gives the names of all. A wrong result ends the process with 70. */
export interface McpStep {
  mcp: string;
  args?: object;
  /** The server to call; without it, the app's own. */
  server?: string;
  /** What the result must hold; `ok` is true unless told otherwise. See `differenceOf`. */
  expect?: object;
  /** Calls again until the result is as expected, for so many ms. */
  within?: number;
  /** Keeps parts of the result for all roles: a name, and the path to the value. "$name" stands for it from then on. */
  save?: Record<string, string>;
}

/** What every dialect does alike. */
type CommonStep =
  | { run: string }
  | { mark: string } // lets the roles that `await` it go on
  | { await: string }
  | { write: string; text: string } // in the working folder
  | { replaceInHome: string; text: string } // as programs save: a new file renamed over the old one
  | { print: string } // as it stands
  | { flood: number } // bytes
  | { wait: number } // ms
  | { hang: true }
  | { ignoreTerm: true }
  | { exit: number };

export interface Question {
  kind: 'menu' | 'confirm' | 'password' | 'gate';
  text?: string;
  choices?: string[];
  /** A menu that takes only the arrow keys and Enter. */
  unnumbered?: boolean;
}

export interface Part {
  /** Before the first prompt. */
  start: Step[];
  /** One for each prompt; a prompt without a turn gets "ok". */
  turns: Step[][];
}

interface Script {
  /** What "--version" prints, by the name of the CLI. */
  versions?: Record<string, string>;
  /** Whoever resumes a conversation is told that there is none. */
  forgetsSessions?: boolean;
  [role: string]: unknown;
}

const scriptPath = process.env.FAKE_CLI_SCRIPT;
export const script: Script = scriptPath ? (JSON.parse(readFileSync(scriptPath, 'utf8')) as Script) : {};

/** The value that follows the first of these flags. */
export const flag = (args: readonly string[], ...names: string[]): string | undefined => {
  const at = args.findIndex((arg) => names.includes(arg));
  return at < 0 ? undefined : args[at + 1];
};

const MODEL_ROLES: Record<string, string> = { fable: 'pilot', opus: 'reviewer' };

/** Where the CLI works. Gemini CLI may start beside that, and be told of it in its settings. */
export const workFolder = (): string => {
  const settings = join(process.env.GEMINI_CLI_HOME ?? '', '.gemini/settings.json');
  const told =
    process.env.GEMINI_CLI_HOME && existsSync(settings) && JSON.parse(readFileSync(settings, 'utf8')).context;
  return told?.includeDirectories?.[0] ?? process.cwd();
};

/** The bot that this process answers for: the system prompt names it, wherever its CLI takes that from. */
export const botName = (args: readonly string[]): string | undefined => {
  if (!basename(workFolder()).startsWith('evu-bot-')) return undefined;
  const file =
    flag(args, '--append-system-prompt-file', '--append-system-prompt') ??
    process.env.GEMINI_SYSTEM_MD ??
    (existsSync('AGENTS.md') ? 'AGENTS.md' : undefined); // Codex's
  const name = /You are \\?"(.+?)\\?".*a bot living inside/.exec(
    file ? readFileSync(file, 'utf8') : args.join(' '),
  )?.[1];
  if (name) writeFileSync('.name', name); // Cursor is told only once
  return existsSync('.name') ? readFileSync('.name', 'utf8') : undefined;
};

/** A run without a terminal is the role "bot:Ada", or leads a mission; in a pane, the model tells the role, else the name of the CLI. */
export const partFor = (name: string, args: readonly string[], inPane: boolean): Part => {
  const bot = botName(args);
  const withoutTerminal = bot ? [`bot:${bot}`] : ['maestro', name];
  const roles = inPane ? [MODEL_ROLES[flag(args, '--model') ?? ''] ?? '', name, 'pane'] : withoutTerminal;
  const part = roles.map((role) => script[role]).find(Boolean) as Step[][] | Partial<Part> | undefined;
  return Array.isArray(part) ? { start: [], turns: part } : { start: [], turns: [], ...part };
};

/** One JSON line for each start, prompt and answer, in the file that `FAKE_CLI_LOG` names. */
export const log = (entry: object): void => {
  if (process.env.FAKE_CLI_LOG) appendFileSync(process.env.FAKE_CLI_LOG, `${JSON.stringify(entry)}\n`);
};

/** The scenario does not go as written: says so, and ends. */
export const stop = (message: string, details: object = {}): never => {
  log({ event: 'failure', message, ...details });
  console.error(`[fake cli] ${message}`);
  process.exit(70);
};

const shared = (name: string) => `${scriptPath}.shared/${name}`;
const putShared = (name: string, text: string, put: (path: string, text: string) => void = writeFileSync) => {
  if (!scriptPath) return;
  mkdirSync(dirname(shared(name)), { recursive: true });
  put(shared(name), text);
};
const markPath = (name: string) => shared(`marks/${name}`);

/** Which prompt of all runs without a terminal this is: a maestro that is started again goes on with the next turn. */
export const countRun = (name: string): number => {
  if (!scriptPath) return 0;
  putShared(`${name}.turns`, '.', appendFileSync);
  return readFileSync(shared(`${name}.turns`), 'utf8').length - 1;
};

export const saveValue = (name: string, value: unknown): void => putShared(`saved/${name}`, JSON.stringify(value));

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

/** Puts saved values in the place of their names. */
export const withSaved = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(withSaved);
  if (typeof value === 'object' && value !== null) {
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withSaved(member)]));
  }
  if (typeof value !== 'string') return value;
  const read = (name: string): unknown =>
    existsSync(shared(`saved/${name}`)) ? JSON.parse(readFileSync(shared(`saved/${name}`), 'utf8')) : undefined;
  const whole = /^\$(\w+)$/.exec(value);
  if (whole) return read(whole[1]!) ?? value;
  return value.replace(/\$(\w+)/g, (text, name: string) => textOf(read(name) ?? text));
};

/** Does a step that has nothing to do with the dialect; false when it is another. */
export const doCommonStep = async (step: Step, signal: AbortSignal): Promise<boolean> => {
  if ('run' in step) {
    try {
      execFileSync('bash', ['-c', step.run], { stdio: ['ignore', 'ignore', 'inherit'] });
    } catch (error) {
      stop((error as Error).message);
    }
  } else if ('mark' in step) {
    putShared(`marks/${step.mark}`, '');
  } else if ('await' in step) {
    while (!existsSync(markPath(step.await))) await sleep(20, undefined, { signal });
  } else if ('write' in step) {
    mkdirSync(dirname(join(process.cwd(), step.write)), { recursive: true });
    writeFileSync(step.write, step.text);
  } else if ('replaceInHome' in step) {
    const path = join(homedir(), step.replaceInHome);
    writeFileSync(`${path}.new`, step.text);
    renameSync(`${path}.new`, path);
  } else if ('print' in step) {
    process.stdout.write(step.print);
  } else if ('flood' in step) {
    const line = `${'flood '.repeat(13)}\n`;
    for (let left = step.flood; left > 0; left -= line.length * 100) {
      if (!process.stdout.write(line.repeat(100)))
        await new Promise((drained) => process.stdout.once('drain', drained));
    }
  } else if ('wait' in step) {
    await sleep(step.wait, undefined, { signal });
  } else if ('hang' in step) {
    await sleep(2 ** 31 - 1, undefined, { signal });
  } else if ('ignoreTerm' in step) {
    process.on('SIGTERM', () => {});
  } else if ('exit' in step) {
    process.exit(step.exit);
  } else {
    return false;
  }
  return true;
};
