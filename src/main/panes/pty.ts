import { writeSync } from 'node:fs';
import { START_SIZE } from '@halvek/shared/domain/pane';
import { spawn } from '@lydell/node-pty';
import { pidAlive } from '../../runtime/pidAlive.ts';
import { killTree, forgetGroup, signalGroup, trackGroup } from '../common/processGroup.ts';
import { descendantsOf } from '../common/processTree.ts';
import type { ProgramCommand } from '../common/program.ts';
import { type Foreground, foregroundOf, type KeyMode, keyModeOf } from './keyReader.ts';

interface TerminalOptions extends ProgramCommand {
  cwd: string;
  env: Record<string, string>;
  onData: (text: string) => void;
  /** Comes after the last output. The code is 128 plus the signal's number when a signal ended the program. */
  onExit: (code: number) => void;
}

/** The library drops what is unread 200 ms after a program has ended, and tells of the end only then. */
const END_POLL_MS = 25;

/** How soon a program that was given more than it could take is given the rest. */
const WRITE_POLL_MS = 5;

/** A program in a pseudo-terminal, as the leader of its own process group. */
export class Terminal {
  readonly pid: number;
  readonly #pty: ReturnType<typeof spawn>;
  #running = true;
  #endPoll: NodeJS.Timeout | undefined;
  #unwritten = Buffer.alloc(0);
  #writeTimer: NodeJS.Timeout | undefined;

  constructor({ file, args, verbatim, cwd, env, onData, onExit }: TerminalOptions) {
    this.#pty = spawn(file, verbatim ? args.join(' ') : args, {
      name: 'xterm-256color',
      ...START_SIZE,
      cwd,
      env: { ...env, COLORTERM: 'truecolor' }, // the type alone tells programs of 256 colours
    });
    this.pid = this.#pty.pid;
    // The library throws an error that nobody else listens to, such as that of a key typed into an ending program.
    (this.#pty as unknown as NodeJS.EventEmitter).on('error', () => {});
    trackGroup(this.pid);
    const output = joinOutput(onData);
    this.#pty.onData(output.add);
    this.#pty.onExit(({ exitCode, signal }) => {
      this.#running = false;
      clearInterval(this.#endPoll);
      clearTimeout(this.#writeTimer);
      // What the program started may go on in its group, until the pane is closed.
      if (!signalGroup(this.pid, 0)) forgetGroup(this.pid);
      output.flush();
      onExit(signal ? 128 + signal : exitCode);
    });
  }

  get running(): boolean {
    return this.#running;
  }
  get rows(): number {
    return this.#pty.rows;
  }
  get cols(): number {
    return this.#pty.cols;
  }

  get #inner(): { fd: number; _socket: { destroyed: boolean } } {
    return this.#pty as unknown as { fd: number; _socket: { destroyed: boolean } };
  }

  foreground(): Promise<Foreground | null> {
    return foregroundOf(this.pid);
  }
  keyMode(): KeyMode | null {
    const { fd, _socket: socket } = this.#inner;
    return socket.destroyed ? null : keyModeOf(fd); // the number may be that of another file by now
  }

  write(data: string): void {
    if (!this.#running) return;
    if (process.platform === 'win32') return this.#pty.write(data);
    this.#unwritten = Buffer.concat([this.#unwritten, Buffer.from(data)]);
    if (!this.#writeTimer) this.#writeWaiting();
  }

  /**
   * The library's own `write` stops the whole app until all is taken. A shell takes no more of a long text until somebody
   * reads what it echoes, so that would be for ever.
   */
  readonly #writeWaiting = (): void => {
    this.#writeTimer = undefined;
    const { fd, _socket: socket } = this.#inner;
    try {
      // Once the socket is closed, the number may be that of another file.
      while (this.#unwritten.length > 0 && !socket.destroyed) {
        this.#unwritten = this.#unwritten.subarray(writeSync(fd, this.#unwritten));
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') return; // the program is ending
      this.#writeTimer = setTimeout(this.#writeWaiting, WRITE_POLL_MS);
    }
  };

  resize(cols: number, rows: number): void {
    if (!this.#running) return;
    try {
      this.#pty.resize(cols, rows);
    } catch {
      // The program is ending right now; the event follows.
    }
  }

  /** Makes the program wait when it prints; its output is read again after `resume`, or when it ends. */
  pause(): void {
    if (!this.#running) return;
    this.#pty.pause();
    this.#endPoll ??= setInterval(() => pidAlive(this.pid) || this.resume(), END_POLL_MS);
  }
  resume(): void {
    clearInterval(this.#endPoll);
    this.#endPoll = undefined;
    this.#pty.resume();
  }

  /** Ends the program and what it has started, by force if need be. A shell ends its jobs itself, but for `nohup`. */
  async end(isShell: boolean): Promise<void> {
    if (isShell) return killTree(this.pid, 'SIGHUP');
    // Codex runs commands in groups of their own. Once it has ended, nothing tells that they were its.
    const below = this.#running && process.platform !== 'win32' ? await descendantsOf(this.pid) : [];
    const groups = below.filter((pid) => signalGroup(pid, 0));
    groups.forEach(trackGroup);
    for (const pid of [this.pid, ...groups]) killTree(pid);
  }
}

const JOIN_MS = 8;
/** The page keeps waiting output in these chunks; with 64 KB it spent its time copying them. */
const JOIN_UNITS = 16_000;

/**
 * Programs print in tiny pieces: 51 MB come as 42,787, and every one costs an event in the window. The first piece after
 * a pause goes out at once, so that a key's echo is not delayed; those that follow it closely are joined.
 */
const joinOutput = (emit: (text: string) => void) => {
  let waiting: string[] = [];
  let units = 0;
  let timer: NodeJS.Timeout | undefined;

  const emitWaiting = () => {
    const text = waiting.join('');
    waiting = [];
    units = 0;
    emit(text);
  };
  const tick = () => {
    timer = undefined;
    if (!units) return; // a pause: the next piece goes out at once
    timer = setTimeout(tick, JOIN_MS);
    emitWaiting();
  };

  return {
    add: (text: string) => {
      if (!timer) {
        timer = setTimeout(tick, JOIN_MS);
        return emit(text);
      }
      waiting.push(text);
      units += text.length;
      if (units >= JOIN_UNITS) emitWaiting();
    },
    /** The program has ended: nothing may come later. */
    flush: () => {
      clearTimeout(timer);
      timer = undefined;
      if (units) emitWaiting();
    },
  };
};
