import { setTimeout as sleep } from 'node:timers/promises';
import type { PaneSink } from './contract.ts';
import type { OBSERVING_TIMINGS, ProgramObserver } from './programObserver.ts';
import type { Terminal } from './pty.ts';
import { say } from './texts.ts';
import type { Typist } from './typist.ts';

export const STOPPING_TIMINGS = {
  /** How long the key that stops a turn is given, before it is pressed again. */
  STOP_PRESS: { quiet: 150, atMost: 800 },
  /** An agent that still works after this is ended, if it must rest. */
  STOP_MAX_MS: 5000,
  /** Else it keeps its turn: on a busy machine, a program can stand still for many seconds. */
  STOP_PATIENCE_MS: 30_000,
  /** An agent has begun to work on a prompt this long after it has taken it. */
  TURN_START_MS: 1500,
  LOOK_MS: 250,
};

/** A turn that was ended by our key: when, and what the person had begun to type. */
export interface Stopped {
  at: number;
  draft: string | undefined;
}

interface StopperOptions {
  paneId: string;
  interruptKey: string;
  terminal: Terminal;
  program: ProgramObserver;
  typist: Typist;
  sink: PaneSink;
  timings: typeof STOPPING_TIMINGS & typeof OBSERVING_TIMINGS;
  /** It may not go on, as its mission was aborted or has reached its cost cap. */
  mustRest: () => boolean;
  end: () => Promise<void>;
}

/**
 * Stops a pane's program by its key for that. Where that does not help, only one that must rest is ended. Where the person has an editor open
 * over it, no key is tried: it would change what they write, and to end the program would lose it.
 */
export class Stopper {
  readonly #options: StopperOptions;
  #stopping: Promise<boolean> | undefined;
  /** The last try was put off until the person's editor closes. */
  #awaitsEditor = false;

  constructor(options: StopperOptions) {
    this.#options = options;
  }

  /** For as long as it is being stopped. */
  get stopping(): Promise<boolean> | undefined {
    return this.#stopping;
  }

  /** It works, or will by itself once its usage limit is reset. What it does behind an editor shows only later. */
  get goesOn(): boolean {
    const { terminal, program } = this.#options;
    const isHidden = this.#awaitsEditor && program.isCovered;
    return terminal.running && (program.isAtWork || program.awaitsReset || isHidden);
  }

  /**
   * Also while another caller does so. False: it still works. `draft`: what the person has begun to type, if that was set
   * aside.
   */
  stop(turn: { stopped?: Stopped }, draft?: string): Promise<boolean> {
    const stop = () => this.#stop(turn, draft);
    this.#stopping ??= this.#options.program.whileStopping(stop).finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  async #stop(turn: { stopped?: Stopped }, draft: string | undefined): Promise<boolean> {
    const { paneId, program, typist, sink, mustRest, end } = this.#options;
    this.#awaitsEditor = program.isCovered && (await this.#restsBehindEditor());
    if (!this.#awaitsEditor) {
      turn.stopped = { at: performance.now(), draft: draft ?? typist.typed?.text };
      // The key stops only the agent itself, and no sub-agent.
      if ((await this.#pressKey()) && !(mustRest() && program.delegates)) return true;
      this.#awaitsEditor = await this.#restsBehindEditor();
    }
    if (this.#awaitsEditor) program.askToCloseView();
    if (this.#awaitsEditor || !mustRest()) return false;
    sink({ type: 'error', paneId, message: say('notStopped') });
    await end();
    return true;
  }

  /** The key may first close a list, leave a mode or scroll down. False: the program still works. */
  async #pressKey(): Promise<boolean> {
    const { interruptKey, terminal, program, typist, timings, mustRest } = this.#options;
    // While a text stands in the input line, the key means that text, and never ends the wait for a reset.
    const goesOn = () => program.isAtWork || (program.awaitsReset && !typist.typed);
    const begunAt = performance.now();
    let mustRestSince = Infinity;
    const isLate = () => {
      const now = performance.now();
      if (mustRest()) mustRestSince = Math.min(mustRestSince, now);
      return now - mustRestSince > timings.STOP_MAX_MS || now - begunAt > timings.STOP_PATIENCE_MS;
    };
    do {
      program.ignoreOlderQuestions(); // the key also cancels them
      typist.heard();
      const pressedAt = performance.now();
      terminal.write(interruptKey);
      const { quiet, atMost } = timings.STOP_PRESS;
      await typist.until(() => !goesOn() && typist.silentMs >= quiet, atMost);
      // An agent at work never stands still: until it prints, it has not read the key, and would read several at once.
      const isDeaf = () => performance.now() - typist.silentMs <= pressedAt;
      await typist.until(() => !goesOn() || !isDeaf() || isLate(), timings.STOP_PATIENCE_MS);
    } while (goesOn() && terminal.running && !isLate());
    return !goesOn() || !terminal.running;
  }

  /** Only its title tells. */
  async #restsBehindEditor(): Promise<boolean> {
    const { terminal, program, typist, timings } = this.#options;
    const since = performance.now();
    const mayRest = () => program.mayRestBehindEditor(since);
    await typist.until(() => !mayRest(), timings.TITLE_STANDS_MS);
    return mayRest() && terminal.running;
  }

  /** Waits while an editor, or a text that could not be set aside, is in the way of a key. */
  async untilClear(isMeant: () => boolean): Promise<void> {
    const { program, typist, timings } = this.#options;
    const since = performance.now();
    const wasCovered = program.isCovered; // the text that an editor leaves may well be set aside
    const isInTheWay = () =>
      program.isCovered
        ? !program.isAtWork || program.mayRestBehindEditor(since)
        : !wasCovered && program.awaitsReset && typist.typed !== undefined;
    while (isMeant() && isInTheWay()) await sleep(timings.LOOK_MS, undefined, { ref: false });
    await typist.until(() => this.goesOn || !isMeant(), timings.TURN_START_MS); // its limit may have been reset just now
  }
}
