import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { constants } from 'node:os';
import { Readable } from 'node:stream';
import { forgetGroup, signalGroup, trackGroup } from './processGroup.ts';
import { commandFor } from './program.ts';

export interface RunOptions {
  timeoutMs: number;
  cwd?: string;
  /** The whole environment of the program; by default ours. */
  env?: NodeJS.ProcessEnv;
  /** Written to its standard input, which is then closed. */
  input?: string | Readable;
  /** The most that is kept of each stream; more ends the program. */
  maxOutputBytes?: number;
  signal?: AbortSignal;
  /** The program is not ended with the app: for a short one that would do harm if it were cut off. */
  outlivesApp?: boolean;
  onOutput?: (text: string, stream: 'stdout' | 'stderr') => void;
}

export interface RunResult {
  /** How it came to an end; "exit" also when a signal from elsewhere ended it. */
  ended: 'exit' | 'timeout' | 'tooMuchOutput' | 'aborted' | 'notStarted';
  /** The program ended by itself, with 0. */
  ok: boolean;
  /** 128 plus the signal's number after a signal; -1 when it never started. */
  code: number;
  stdout: string;
  stderr: string;
  /** Why it could not be started. */
  error?: Error;
}

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/** A program's background helper can hold the streams open for ever after the program has ended. */
const STREAMS_GRACE_MS = 250;

/**
 * Runs a program that is not a pane: a version probe, a listing, a one-shot job. Never rejects. When its time is over it
 * is killed together with all that it started; an npm wrapper would otherwise leave the real program behind.
 */
export const run = async (bin: string, args: readonly string[], options: RunOptions): Promise<RunResult> => {
  const { timeoutMs, cwd, env, input, maxOutputBytes = MAX_OUTPUT_BYTES, signal, onOutput } = options;
  const command = await commandFor(bin, args);
  if (signal?.aborted) return { ended: 'aborted', ok: false, code: -1, stdout: '', stderr: '' };

  return new Promise((settle) => {
    const notStarted = (error: Error) =>
      settle({ ended: 'notStarted', ok: false, code: -1, stdout: '', stderr: '', error });
    let child: ChildProcessWithoutNullStreams;
    try {
      child = spawn(command.file, command.args, {
        cwd,
        env,
        windowsVerbatimArguments: command.verbatim,
        windowsHide: true,
        detached: process.platform !== 'win32', // a group of its own
      });
    } catch (error) {
      return notStarted(error as Error); // an argument that is too long, for example
    }
    const { pid } = child;
    if (!pid) return void child.once('error', notStarted); // it may not even have streams
    if (!options.outlivesApp) trackGroup(pid);

    let ended: RunResult['ended'] = 'exit';
    const kill = (why: RunResult['ended']) => {
      if (ended !== 'exit' || child.exitCode !== null || child.signalCode !== null) return;
      ended = why;
      signalGroup(pid, 'SIGKILL');
    };

    const collect = (name: 'stdout' | 'stderr') => {
      const stream = child[name];
      const pieces: string[] = [];
      let bytes = 0;
      stream.setEncoding('utf8');
      stream.on('error', () => {}); // the program's end tells what matters
      stream.on('data', (piece: string) => {
        bytes += Buffer.byteLength(piece);
        if (bytes > maxOutputBytes) return kill('tooMuchOutput');
        pieces.push(piece);
        onOutput?.(piece, name);
      });
      return () => pieces.join('');
    };
    const stdout = collect('stdout');
    const stderr = collect('stderr');
    child.stdin.on('error', () => {}); // it may end without reading
    if (input instanceof Readable) input.pipe(child.stdin);
    else child.stdin.end(input);

    const timer = setTimeout(kill, timeoutMs, 'timeout');
    const abort = () => kill('aborted');
    signal?.addEventListener('abort', abort, { once: true });

    let done = false;
    const finish = (code: number) => {
      if (done) return;
      done = true;
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
      child.stdout.destroy();
      child.stderr.destroy();
      settle({ ended, ok: ended === 'exit' && code === 0, code, stdout: stdout(), stderr: stderr() });
    };
    child.on('error', () => {}); // the program's end tells what matters
    child.once('exit', (code, killedBy) => {
      forgetGroup(pid);
      const exitCode = exitCodeOf(code, killedBy);
      const late = setTimeout(finish, STREAMS_GRACE_MS, exitCode);
      child.once('close', () => {
        clearTimeout(late);
        finish(exitCode);
      });
    });
  });
};

/** As shells count it: 128 plus the number of the signal that ended the program. */
export const exitCodeOf = (code: number | null, signal: NodeJS.Signals | null) =>
  signal ? 128 + (constants.signals[signal] ?? 0) : (code ?? -1);
