/** What a fake CLI does, written once for all of them in the JSON file that `FAKE_CLI_SCRIPT` names. */
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export type Step =
  | { say: string }
  | { think: string }
  | { tool: string; detail?: string }
  | { usage: [input: number, output: number, cacheRead?: number, cacheWrite?: number] }
  /** Calls a tool of a configured server. `save` keeps parts of the result: a name, and the path to its value. */
  | { mcp: string; args?: object; server?: string; expect?: object; save?: Record<string, string> }
  | { image: string }
  | { error: string }
  | { ask: Question }
  | CommonStep;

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
  [role: string]: unknown;
}

const scriptPath = process.env.FAKE_CLI_SCRIPT;
export const script: Script = scriptPath ? (JSON.parse(readFileSync(scriptPath, 'utf8')) as Script) : {};

const MODEL_ROLES: Record<string, string> = { fable: 'pilot', opus: 'reviewer' };

/** A one-shot or streaming run leads a mission; in a pane, the model tells the role, else the name of the CLI. */
export const partFor = (name: string, args: readonly string[], inPane: boolean): Part => {
  const model = args[args.indexOf('--model') + 1] ?? '';
  const roles = inPane ? [MODEL_ROLES[model] ?? '', name, 'pane'] : ['maestro', name];
  const part = roles.map((role) => script[role]).find(Boolean) as Step[][] | Partial<Part> | undefined;
  return Array.isArray(part) ? { start: [], turns: part } : { start: [], turns: [], ...part };
};

/** One JSON line for each start, prompt and answer, in the file that `FAKE_CLI_LOG` names. */
export const log = (entry: object): void => {
  if (process.env.FAKE_CLI_LOG) appendFileSync(process.env.FAKE_CLI_LOG, `${JSON.stringify(entry)}\n`);
};

const markPath = (name: string) => `${scriptPath}.marks/${name}`;

/** Does a step that has nothing to do with the dialect; false when it is another. */
export const doCommonStep = async (step: Step, signal: AbortSignal): Promise<boolean> => {
  if ('run' in step) {
    execFileSync('bash', ['-c', step.run], { stdio: ['ignore', 'ignore', 'inherit'] });
  } else if ('mark' in step) {
    mkdirSync(dirname(markPath(step.mark)), { recursive: true });
    writeFileSync(markPath(step.mark), '');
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
