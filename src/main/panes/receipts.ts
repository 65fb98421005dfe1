import type { TerminalTraits } from '@halvek/adapters/specs';
import { wordsOf } from './lastAnswer.ts';
import type { ProgramObserver } from './programObserver.ts';
import type { Terminal } from './pty.ts';
import { STOPPING_TIMINGS } from './stopper.ts';
import type { Typist } from './typist.ts';

export const HEARING_TIMINGS = {
  /** A CLI writes a prompt down within 0.4 s, on a busy machine later. */
  HEARD_MAX_MS: 10_000,
  /** For a command, or what looks like one. */
  COMMAND_MAX_MS: 4000,
  /** What a CLI does at its own command, it draws at once. */
  COMMAND_QUIET_MS: 400,
  LOOK_MS: STOPPING_TIMINGS.LOOK_MS,
};

/** The person can go on for days without a prompt from here. */
const MOST_WRITTEN = 20;

/** The conversation so far is over: nothing of it is told again, and this is not written down either. */
export const startsAnew = (text: string): boolean => /^\/(?:clear|new|reset)\s*$/.test(text);
/** The CLI answers this one on its screen, without a turn. */
export const isEffortCommand = (text: string): boolean => /^\/effort (?:low|medium|high)$/.test(text);

interface ReceiptsOptions {
  cli: TerminalTraits;
  terminal: Terminal;
  program: ProgramObserver;
  typist: Typist;
  timings: typeof HEARING_TIMINGS;
}

interface Submission {
  /** Or what looks like one. */
  isCommand: boolean;
  isRefused: () => boolean;
  isAnswered: () => boolean;
}

/** Whether an agent has a prompt that has left its input line: the CLIs write down what they are told. */
export class Receipts {
  readonly #options: ReceiptsOptions;
  /** The words of the prompts that the CLI has written down since our last Enter; undefined before its first. */
  #written: string[] | undefined;

  constructor(options: ReceiptsOptions) {
    this.#options = options;
  }

  /** The CLI has written this down. */
  heard(text: string): void {
    this.#written = [...(this.#written ?? []).slice(1 - MOST_WRITTEN), wordsOf(text)];
  }

  /** Enter is about to be pressed: what was heard before is no receipt. */
  forget(): void {
    if (this.#written) this.#written = [];
  }

  has(text: string): boolean {
    return this.#written?.some((words) => words.includes(wordsOf(text))) ?? false;
  }

  /**
   * An agent at work may write later. Codex and Gemini CLI leave out their own commands, and Claude some: these count as
   * taken unless they are refused, as the same one sent again, as a text, would be a turn that nobody has asked for.
   */
  async isTaken(text: string, { isCommand, isRefused, isAnswered }: Submission): Promise<boolean> {
    const { cli, terminal, program, typist, timings } = this.#options;
    const isWrittenDown = this.#written !== undefined || (isCommand && cli.writesCommands);
    if (!isWrittenDown || startsAnew(text) || isEffortCommand(text)) return true;
    const hasDialog = () => isCommand && !program.input;
    const isCarriedOut = () =>
      isCommand && !cli.writesCommands && !program.isAtWork && typist.silentMs > timings.COMMAND_QUIET_MS;
    // It writes some in other words, such as the path of a picture, and then works on it or has answered.
    const isRewritten = () => Boolean(this.#written?.length) && (isAnswered() || (!isCommand && program.isAtWork));
    const isOver = () => this.has(text) || isRewritten() || isRefused() || hasDialog() || isCarriedOut();
    const end = performance.now() + (isCommand ? timings.COMMAND_MAX_MS : timings.HEARD_MAX_MS);
    while (!isOver() && performance.now() < end) {
      program.look(); // a session's file may have begun only now
      await typist.until(isOver, timings.LOOK_MS);
      if (!terminal.running) break;
    }
    return isCommand || this.has(text) || isRewritten() || program.isAtWork;
  }
}
