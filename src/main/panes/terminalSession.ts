import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentAdapter } from '@halvek/adapters/adapter';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { isTerminalReport } from '@halvek/shared/terminalReport';
import { KILL_GRACE_MS } from '../cli/processGroup.ts';
import type { PaneSink, PendingPrompt } from './contract.ts';
import { agentBusyIn, detectPrompt, looksLikeAgentIdle, looksLikeShellPrompt } from './detect.ts';
import type { Terminal } from './pty.ts';
import { ScrollbackBuffer } from './scrollback.ts';
import { SilenceTimer } from './silence.ts';
import { TerminalQuestions } from './terminalQuestions.ts';

/** Follows the file in which a CLI writes down what it does, and reports it. */
export interface PaneWatcher {
  start(): void;
  /** Reads to the end of the file at once: the program has ended. */
  flush(): void;
  dispose(): void;
}

export const TIMINGS = {
  /** Silence that ends the first screen, and after which questions are looked for. */
  READY_QUIET_MS: 900,
  READY_MAX_WAIT_MS: 25_000,
  /** Silence after which a busy agent's screen is tested for idle. */
  AGENT_IDLE_QUIET_MS: 3000,
  /** The same where the CLI's own files tell the status, and the screen is only the way out when they don't. */
  ROLLOUT_IDLE_SAFETY_MS: 90_000,
  PASTE_SETTLE_MS: 150,
  TYPING_SETTLE_MS: 60,
  BEFORE_SEND: { quiet: 500, atMost: 15_000 },
  AFTER_STEER: { quiet: 400, atMost: 3000 },
  SILENCE_POLL_MS: 120,
};

const PROMPT_WINDOW = 4000;
const IDLE_WINDOW = 20_000;

const ESC = '\x1b';
const CTRL_C = '\x03';

/** Their status is read from the screen, and they take a prompt as one paste. */
const QUIESCENT_AGENTS: ReadonlySet<AdapterId> = new Set(['codex', 'gemini', 'grok', 'cursor']);
export const isQuiescentAgent = (id: AdapterId): boolean => QUIESCENT_AGENTS.has(id);

/** `steer` stops a running turn, so that a new prompt is heard. */
const AGENT_TUI_KEYS = { steer: ESC, interrupt: ESC };
const PLAIN_TERMINAL_KEYS = { steer: null, interrupt: CTRL_C };
const isPlainTerminal = (id: AdapterId) => id === 'shell' || id === 'browser';
export const controlKeysFor = (id: AdapterId) => (isPlainTerminal(id) ? PLAIN_TERMINAL_KEYS : AGENT_TUI_KEYS);

/** The CLI answers this one on its screen, without a turn. */
const isEffortCommand = (text: string) => /^\/effort (?:low|medium|high)$/.test(text);

/**
 * Text for an agent can come from web pages and other agents. Control characters in it could end the paste and go on as
 * keys, and a carriage return would submit the first line alone.
 */
export const promptText = (text: string): string =>
  // oxlint-disable-next-line no-control-regex -- these are the ones to remove
  text.replace(/\r\n?/g, '\n').replace(/[\x00-\x08\x0b-\x1f\x7f-\x9f]/g, '');

/** What to type for a choice, counted from 1; null when there is no such choice. */
export const keysFor = ({ kind, question, choices, keys }: PendingPrompt, choice: number): string | null => {
  if (choice < 1 || choice > Math.max(1, choices.length)) return null;
  if (keys) return keys[choice - 1] ?? null; // single letters, heard without Enter
  // "(y/n)", "(s/n)" and "(yes/no)" take the word that they show, not a number.
  const words = kind === 'confirm' && /\((\w+)\/(\w+)\)[^()]*$/.exec(question);
  return `${words ? words[choice] : choice}\r`;
};

export interface SessionOptions {
  paneId: string;
  adapter: AgentAdapter;
  terminal: Terminal;
  sink: PaneSink;
  scrollbackCap: number;
  timings: typeof TIMINGS;
  /** Frees what the program was given: its login file, its configuration, its private home. */
  release: () => Promise<void>;
}

/** One program in its terminal: what it prints, asks and is told, until the pane is closed. */
export class TerminalSession {
  readonly #options: SessionOptions;
  readonly #buffer: ScrollbackBuffer;
  readonly #quiet: SilenceTimer;
  readonly #idle: SilenceTimer;
  readonly #questions: TerminalQuestions;
  readonly #readyCeiling: NodeJS.Timeout;
  readonly #ready = Promise.withResolvers<void>();
  readonly #exited = Promise.withResolvers<void>();
  readonly #terminal: Terminal;
  #watcher: PaneWatcher | undefined;
  #booted = false;
  #pending: PendingPrompt | null = null;
  #lastStatus: PaneStatus = 'starting';
  #lastDataAt = performance.now();
  /** How much was printed since the last answer. An older question on the screen is answered already. */
  #sinceAnswer = 0;
  #sends: Promise<unknown> = Promise.resolve();
  #statusFromFiles = false;
  /** Until the next turn: what the program wrote down before it was interrupted is often read only later. */
  #isInterrupted = false;
  #closed = false;

  constructor(options: SessionOptions) {
    this.#options = options;
    const { timings, adapter, scrollbackCap, terminal } = options;
    this.#terminal = terminal;
    this.#buffer = new ScrollbackBuffer(scrollbackCap);
    this.#quiet = new SilenceTimer(() => timings.READY_QUIET_MS, this.#onQuiet);
    this.#idle = new SilenceTimer(
      () =>
        this.#statusFromFiles || !isQuiescentAgent(adapter.id)
          ? timings.ROLLOUT_IDLE_SAFETY_MS
          : timings.AGENT_IDLE_QUIET_MS,
      this.#onIdle,
    );
    this.#questions = new TerminalQuestions({
      write: (answer) => terminal.write(answer),
      screen: () => ({ text: this.#buffer.tail(IDLE_WINDOW), rows: terminal.rows }),
    });
    this.#readyCeiling = setTimeout(this.#ready.resolve, timings.READY_MAX_WAIT_MS).unref();
  }

  start(watcher: PaneWatcher | undefined): void {
    this.#watcher = watcher;
    watcher?.start();
    this.#setStatus('idle');
  }

  get #adapterId() {
    return this.#options.adapter.id;
  }
  get pid(): number | null {
    return this.#terminal.running ? this.#terminal.pid : null;
  }
  get ready(): Promise<void> {
    return this.#ready.promise;
  }
  get pending(): PendingPrompt | null {
    return this.#pending;
  }
  get droppedModes(): string {
    return this.#buffer.droppedModes;
  }
  get scrollback(): string {
    return this.#buffer.toString();
  }

  readonly #emit = (event: PaneEvent): void => {
    if (event.type === 'status') this.#lastStatus = event.status;
    this.#options.sink(event);
  };

  /** The sink of the watcher. Once it tells the status, the screen is only a safety. */
  readonly onWatched = (event: PaneEvent): void => {
    if (event.type === 'status') this.#statusFromFiles = true;
    if (event.type === 'status' && this.#isInterrupted && event.status !== 'idle') return;
    this.#emit(event);
    if (event.type === 'status' && this.#isBusy) this.#idle.touch(); // the screen may have come to rest long before
  };

  #setStatus(status: PaneStatus) {
    this.#emit({ type: 'status', paneId: this.#options.paneId, status });
  }
  #setPending(prompt: PendingPrompt | null) {
    this.#pending = prompt;
    this.#emit({ type: 'prompt', paneId: this.#options.paneId, kind: prompt?.kind ?? null });
  }
  /** Also after a question that the person has answered by typing: nothing else tells that the program goes on. */
  get #isBusy() {
    const isAnswered = this.#lastStatus === 'waiting_for_input' && !this.#pending;
    return isAnswered || this.#lastStatus === 'thinking' || this.#lastStatus === 'tool_use';
  }

  readonly onData = (chunk: string): void => {
    if (this.#closed) return;
    this.#lastDataAt = performance.now();
    this.#sinceAnswer += chunk.length;
    this.#quiet.touch();
    this.#buffer.append(chunk);
    this.#questions.printed(chunk);
    for (const event of this.#options.adapter.parseChunk(this.#options.paneId, chunk)) this.#emit(event);

    if (isPlainTerminal(this.#adapterId)) return;
    // A turn that the user started by typing. The cheap conditions come first: this runs on every chunk.
    if (this.#booted && this.#lastStatus === 'idle' && !this.#statusFromFiles && isQuiescentAgent(this.#adapterId)) {
      if (agentBusyIn(chunk)) this.#setStatus('thinking');
    }
    this.#idle.touch();
  };

  readonly #onQuiet = () => {
    this.#ready.resolve();
    this.#booted = true;
    this.#lookForPrompt();
    const isShellIdle = () => looksLikeShellPrompt(this.#buffer.tail(PROMPT_WINDOW));
    if (this.#adapterId === 'shell' && !this.#pending && this.#isBusy && isShellIdle()) this.#setStatus('idle');
  };

  #promptOnScreen(): PendingPrompt | null {
    return detectPrompt(this.#buffer.tail(Math.min(PROMPT_WINDOW, this.#sinceAnswer)));
  }

  #lookForPrompt() {
    const prompt = this.#promptOnScreen();
    if (!prompt) {
      if (this.#pending) this.#setPending(null);
    } else if (prompt.question === this.#pending?.question) {
      this.#pending = prompt;
    } else {
      this.#setStatus('waiting_for_input');
      this.#setPending(prompt);
    }
  }

  readonly #onIdle = () => {
    if (!this.#isBusy || this.#pending) return;
    if (looksLikeAgentIdle(this.#adapterId, this.#buffer.tail(IDLE_WINDOW))) {
      this.#setStatus('idle');
    }
  };

  /** Hands over one prompt. Those of one pane go one after the other. */
  send(prompt: string): Promise<boolean> {
    const turn = this.#sends.then(() => this.#send(prompt));
    this.#sends = turn.catch(() => {});
    return turn;
  }

  async #send(prompt: string): Promise<boolean> {
    const { timings } = this.#options;
    const canType = () => this.#terminal.running && !this.#closed && !this.#pending;

    await this.#ready.promise;
    if (!canType()) return false;
    const { steer } = controlKeysFor(this.#adapterId);
    if (steer && this.#isBusy) {
      this.#terminal.write(steer);
      this.#sinceAnswer = 0; // it also cancels a question that nobody has seen yet
      this.#lastDataAt = performance.now();
      await this.#silence(timings.AFTER_STEER);
      if (!canType()) return false;
    }
    await this.#silence(timings.BEFORE_SEND);
    // This silence is shorter than the one after which questions are looked for, and the prompt would answer them.
    if (canType() && performance.now() - this.#lastDataAt >= timings.BEFORE_SEND.quiet) this.#lookForPrompt();
    if (!canType()) return false;
    await this.#submit(prompt);
    if (!this.#terminal.running || this.#closed) return false;
    if (!isEffortCommand(prompt)) this.#startTurn();
    return true;
  }

  async #silence({ quiet, atMost }: { quiet: number; atMost: number }) {
    const until = performance.now() + atMost;
    while (performance.now() - this.#lastDataAt < quiet && performance.now() < until && this.#terminal.running) {
      await sleep(this.#options.timings.SILENCE_POLL_MS);
    }
  }

  /** Types a text as one submission. */
  async #submit(text: string) {
    const { timings } = this.#options;
    if (isQuiescentAgent(this.#adapterId)) {
      this.#terminal.write(`${ESC}[200~${promptText(text)}${ESC}[201~`);
      await sleep(timings.PASTE_SETTLE_MS);
    } else {
      this.#terminal.write(isPlainTerminal(this.#adapterId) ? text : promptText(text));
      await sleep(timings.TYPING_SETTLE_MS);
    }
    this.#terminal.write('\r');
  }

  #startTurn() {
    this.#isInterrupted = false;
    this.#setStatus('thinking');
    if (!isPlainTerminal(this.#adapterId)) this.#idle.touch();
  }

  #resolvePending() {
    this.#sinceAnswer = 0;
    this.#setPending(null);
  }

  /** Only while a password is asked for: at any other time the program would show what is typed. */
  sendSecret(secret: string): boolean {
    if (!this.#terminal.running || this.#pending?.kind !== 'password') return false;
    // A question that has gone is noticed only with the next silence, which a busy program never keeps.
    if (this.#promptOnScreen()?.kind !== 'password') {
      this.#setPending(null);
      return false;
    }
    this.#resolvePending();
    this.#terminal.write(`${secret}\r`);
    this.#startTurn();
    return true;
  }

  async answer(choice: number | null, text: string | null): Promise<boolean> {
    const prompt = this.#pending;
    if (!this.#terminal.running || !prompt || prompt.kind === 'password') return false;
    const keys = choice === null ? null : keysFor(prompt, choice);
    if (keys === null && (choice !== null || text === null)) return false; // the question stays
    this.#resolvePending();
    if (keys !== null) this.#terminal.write(keys);
    else await this.#submit(text!);
    if (this.#terminal.running) this.#startTurn();
    return true;
  }

  write(data: string): void {
    if (!this.#terminal.running) return;
    // The terminal on screen also talks by itself: focus, cursor position. That answers nothing.
    if (!isTerminalReport(data)) {
      if (data.includes('\r')) this.#isInterrupted = false;
      const cancels = data === ESC || data === CTRL_C;
      if (cancels || data.includes('\r') || this.#pending?.keys?.includes(data)) this.#sinceAnswer = 0;
      if (this.#pending) this.#setPending(null);
    }
    if (this.#questions.accepts(data)) this.#terminal.write(data);
  }

  interrupt(): boolean {
    if (!this.#terminal.running) return false;
    this.#terminal.write(controlKeysFor(this.#adapterId).interrupt);
    this.#isInterrupted = true;
    this.#sinceAnswer = 0; // a question that outlives this is drawn again, or stays pending as nothing is printed
    this.#setStatus('idle');
    return true;
  }

  resize(cols: number, rows: number): void {
    this.#terminal.resize(cols, rows);
  }
  pause(): void {
    this.#terminal.pause();
  }
  resume(): void {
    this.#terminal.resume();
  }

  #stop() {
    // The last request's tokens and costs belong to the budget: read them before the program counts as ended.
    this.#watcher?.flush();
    this.#watcher?.dispose();
    this.#watcher = undefined;
    this.#quiet.stop();
    this.#idle.stop();
    this.#questions.stop();
    clearTimeout(this.#readyCeiling);
    this.#ready.resolve();
  }

  /** The output stays readable until the pane is closed. */
  readonly onExit = (code: number): void => {
    const { paneId, release } = this.#options;
    this.#stop();
    if (this.#pending) this.#setPending(null);
    this.#exited.resolve();
    void release();
    this.#emit({ type: 'exit', paneId, code });
    this.#setStatus(code === 0 ? 'done' : 'error');
  };

  /** Ends the program. `settle`: wait until it has ended, because it still writes into a home that is taken away. */
  async close(settle: boolean): Promise<void> {
    this.#closed = true;
    this.#stop();
    this.#buffer.clear();
    this.#terminal.end(isPlainTerminal(this.#adapterId));
    if (settle && this.#terminal.running) {
      await Promise.race([this.#exited.promise, sleep(KILL_GRACE_MS + 250, undefined, { ref: false })]);
    }
    await this.#options.release();
  }
}
