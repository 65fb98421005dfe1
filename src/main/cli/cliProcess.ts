/** Runs an agent CLI without a terminal, and reads its events. */
import { type ChildProcess, spawn } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { lineSplitter } from '@halvek/shared/lines';
import { type JsonObject, parseObject } from '../common/jsonFields.ts';
import { forgetGroup, killTree, signalGroup, trackGroup } from '../common/processGroup.ts';
import { resolveExecutable } from '../common/program.ts';
import { exitCodeOf } from '../common/run.ts';
import type { RunOutput } from './runOutput.ts';

/** A server that the CLI has left behind can hold its outputs open for ever. */
const OUTPUTS_GRACE_MS = 2000;

/** What starts a CLI without a shell. */
export interface Program {
  file: string;
  /** Come before all others. */
  args: string[];
}

/**
 * Briefs and messages travel as arguments, so no shell may read them. npm installs CLIs on Windows as .cmd files, which
 * only a shell can start: there the program that such a file names is started. Nobody has tried this on Windows yet.
 */
export const findProgram = async (name: string): Promise<Program> => {
  const path = (await resolveExecutable(name)) ?? name;
  if (process.platform !== 'win32' || !['', '.cmd'].includes(extname(path).toLowerCase()))
    return { file: path, args: [] };
  const script = extname(path) ? path : `${path}.cmd`;
  const text = await readFile(script, 'utf8').catch(() => '');
  return programOfScript(script, text) ?? { file: path, args: [] };
};

/** Exported for its test, which no other system could run. */
export const programOfScript = (path: string, text: string): Program | null => {
  const named = /"%~?dp0%?\\([^"]+)"\s+%\*/i.exec(text)?.[1];
  if (!named) return null;
  const target = join(path, '..', named.replaceAll('\\', '/'));
  return /\.[cm]?js$/i.test(named) ? { file: 'node', args: [target] } : { file: target, args: [] };
};

interface ProcessOptions {
  program: Program;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** "open" for further messages; a text is all that the CLI gets; null: nothing is connected. */
  input: 'open' | { text: string } | null;
  output: RunOutput;
  /** Every JSON object that stands on a line of the standard output. */
  onEvent: (event: JsonObject) => void;
  onEnd: (end: ProcessEnd) => void;
}

export interface ProcessEnd {
  code: number;
  /** A signal has ended it. The code alone can't tell: Gemini CLI itself exits with 144 when its request is refused. */
  isKilled?: boolean;
  /** Why it could not be started. */
  error?: Error;
}

export class CliProcess {
  readonly #child: ChildProcess;
  #isAlive = true;

  /** Throws when the system refuses at once, as it does for an argument that is too long. */
  constructor({ program, args, cwd, env, input, output, onEvent, onEnd }: ProcessOptions) {
    const child = spawn(program.file, [...program.args, ...args], {
      cwd,
      env,
      stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32', // a group of its own
      windowsHide: true,
    });
    this.#child = child;
    const { pid } = child;
    if (!pid) {
      this.#isAlive = false;
      child.once('error', (error) => onEnd({ code: -1, error })); // it may not even have streams
      return;
    }
    trackGroup(pid);

    const readLines = lineSplitter((line) => {
      const event = parseEvent(line);
      if (event) onEvent(event);
    });
    child.stdout!.setEncoding('utf8').on('data', (chunk: string) => {
      output.stdout(chunk);
      readLines(chunk);
    });
    child.stderr!.setEncoding('utf8').on('data', (chunk: string) => output.stderr(chunk));
    for (const stream of child.stdio) stream?.on('error', () => {}); // the process's end tells what matters

    const end = (how: ProcessEnd) => {
      if (!this.#isAlive) return;
      this.#isAlive = false;
      child.stdout!.destroy();
      child.stderr!.destroy();
      readLines('\n'); // the last line may have no end
      output.processEnded();
      onEnd(how);
    };
    child.on('error', () => {});
    child.once('exit', (exitCode, signal) => {
      if (signalGroup(pid, 0)) killTree(pid);
      else forgetGroup(pid);
      const how = { code: exitCodeOf(exitCode, signal), isKilled: signal !== null };
      const late = setTimeout(end, OUTPUTS_GRACE_MS, how);
      child.once('close', () => {
        clearTimeout(late);
        end(how);
      });
    });

    if (typeof input === 'object' && input) child.stdin!.end(input.text);
  }

  /** False when the CLI can't take it any more. */
  write(text: string): boolean {
    const { stdin } = this.#child;
    if (!this.#isAlive || !stdin?.writable) return false;
    stdin.write(text);
    return true;
  }

  endInput(): void {
    this.#child.stdin?.end();
  }

  /** Politely, then by force. */
  stop(graceMs?: number): void {
    if (this.#child.pid && this.#isAlive) killTree(this.#child.pid, 'SIGTERM', graceMs);
  }
}

const parseEvent = (line: string) => (line.trimStart().startsWith('{') ? parseObject(line) : null);
