import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Readable } from 'node:stream';
import { forgetGroup, signalGroup, trackGroup } from '../../common/processGroup.ts';
import { commandFor } from '../../common/program.ts';
import type { After } from '../after.ts';
import { say } from '../texts.ts';
import { splitLines } from './lines.ts';
import { encode } from './protocol.ts';

const SHUTDOWN_GRACE_MS = 5000;
const MAX_WAITING_BYTES = 8 * 1024 * 1024;
/** For its last words, which may still be in the pipe. A helper that has left the group could hold that open. */
const STREAMS_GRACE_MS = 250;

interface ProcessListeners {
  output: (line: string) => void;
  warning: (line: string) => void;
}

/** Gives back how to end it, which also tells a last line without its line feed. */
const readLines = (stream: Readable, onLine: (line: string) => void) => {
  const take = splitLines(onLine);
  stream.setEncoding('utf8').on('data', take);
  stream.on('error', () => {}); // the program's end tells what matters
  return () => {
    stream.destroy();
    take('\n');
  };
};

/** One run of a sidecar's program, in a group of its own that ends with it. */
export class SidecarProcess {
  readonly pid: number;
  /** How it ended, as "code null, signal SIGTERM". */
  readonly ended: Promise<string>;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #warn: ProcessListeners['warning'];
  #hasExited = false;
  #isDropping = false;
  #maxWaiting = MAX_WAITING_BYTES;

  /** Fails when the program cannot be started. */
  static async start(bin: string, args: string[], cwd: string, env: NodeJS.ProcessEnv, listeners: ProcessListeners) {
    const command = await commandFor(bin, args);
    const child = spawn(command.file, command.args, {
      cwd,
      env,
      windowsVerbatimArguments: command.verbatim,
      windowsHide: true,
      detached: process.platform !== 'win32',
    });
    await once(child, 'spawn').catch((cause: NodeJS.ErrnoException) => {
      if (cause.code !== 'ENOENT') throw cause;
      throw new Error(existsSync(cwd) ? say('noProgram', { command: bin }) : say('noFolder'), { cause });
    });
    return new SidecarProcess(child, listeners);
  }

  private constructor(child: ChildProcessWithoutNullStreams, { output, warning }: ProcessListeners) {
    this.#child = child;
    this.#warn = warning;
    this.pid = child.pid!;
    trackGroup(this.pid);
    child.stdin.on('error', ({ message }) => warning(`stdin write failed: ${message}`));
    const endReading = [readLines(child.stdout, output), readLines(child.stderr, warning)];
    this.ended = new Promise((resolve) => {
      child.once('exit', (code, signal) => {
        this.#hasExited = true;
        signalGroup(this.pid, 'SIGKILL');
        forgetGroup(this.pid);
        const finish = () => {
          clearTimeout(late);
          for (const end of endReading) end();
          resolve(`code ${code}${signal ? `, signal ${signal}` : ''}`);
        };
        const late = setTimeout(finish, STREAMS_GRACE_MS);
        child.once('close', finish);
      });
    });
  }

  /** A program that does not read loses messages, rather than we our memory. */
  send<Message extends { type: string }>(message: Message): void {
    this.#write([message], this.#maxWaiting);
  }

  /** All or none of them: a program that gets half of the boards does not know it. They leave events their room. */
  sendTogether<Message extends { type: string }>(messages: readonly Message[]): void {
    if (this.#write(messages, MAX_WAITING_BYTES)) {
      this.#maxWaiting = this.#child.stdin.writableLength + MAX_WAITING_BYTES;
    }
  }

  #write(messages: readonly { type: string }[], maxWaiting: number): boolean {
    const { stdin } = this.#child;
    if (!stdin.writable) return false;
    if (stdin.writableLength === 0) [this.#isDropping, this.#maxWaiting] = [false, MAX_WAITING_BYTES];
    if (stdin.writableLength <= maxWaiting) {
      for (const message of messages) stdin.write(Buffer.from(encode(message)));
      return true;
    }
    if (!this.#isDropping) this.#warn('not reading its input — dropping events');
    this.#isDropping = true;
    return false;
  }

  /** Asks, then signals, then kills. */
  async stop(after: After): Promise<void> {
    const { stdin } = this.#child;
    if (stdin.writable) stdin.end(encode({ type: 'shutdown' }));
    const timers = (['SIGTERM', 'SIGKILL'] as const).map((signal, earlier) =>
      after((earlier + 1) * SHUTDOWN_GRACE_MS, () => this.#hasExited || signalGroup(this.pid, signal)),
    );
    await this.ended;
    for (const cancel of timers) cancel();
  }
}
