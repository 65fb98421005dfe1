import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentAdapter } from '@halvek/adapters/adapter';
import { terminalTraits, type TerminalTraits } from '@halvek/adapters/specs';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { isTerminalReport } from '@halvek/shared/terminalReport';
import { KILL_GRACE_MS } from '../cli/processGroup.ts';
import {
  inputLineOn,
  isSameQuestion,
  type Menu,
  menuOn,
  questionOn,
  showsWork,
  waitsForPrompt,
} from './agentScreen.ts';
import type { AnswerResult, Delivery, PaneSink, PendingPrompt, SendOptions } from './contract.ts';
import {
  agentBusyIn,
  detectPrompt,
  detectUsageLimit,
  looksLikeAgentIdle,
  looksLikeShellPrompt,
  printedMenu,
} from './detect.ts';
import type { Terminal } from './pty.ts';
import type { Screen } from './screen.ts';
import { ScrollbackBuffer } from './scrollback.ts';
import { SilenceTimer } from './silence.ts';
import { TerminalQuestions } from './terminalQuestions.ts';
import { say } from './texts.ts';
import { CTRL_C, ESC, keysFor, takesOwnWords, Typist, TYPING_TIMINGS } from './typist.ts';

/** Follows the file in which a CLI writes down what it does, and reports it. */
export interface PaneWatcher {
  start(): void;
  /** The program has printed something, so it may have begun another file. */
  look?(): void | Promise<void>;
  /** Reads to the end of the file at once: the program has ended. */
  flush(): void;
  dispose(): void;
  /** All that the agent has said since the last prompt, also after its program has ended. */
  lastAnswer?(): Promise<string>;
}

export const TIMINGS = {
  ...TYPING_TIMINGS,
  /** Silence that ends the first screen, and after which questions are looked for. */
  READY_QUIET_MS: 900,
  READY_MAX_WAIT_MS: 25_000,
  /** Silence after which a busy agent's screen is tested for idle. */
  AGENT_IDLE_QUIET_MS: 3000,
  /** The silence for a CLI that begins late, until it has shown any work. */
  UNSTARTED_IDLE_QUIET_MS: 12_000,
  /** The silence where the CLI's own files tell the status, and the screen is only the way out when they don't. */
  ROLLOUT_IDLE_SAFETY_MS: 90_000,
  /** Claude's permission menu blinks, so that silence never comes: the screen is also looked at while output flows. */
  FLOW_LOOK_MS: 700,
  /** A question that was seen once is looked at again this soon, so that it is known within a second. */
  SECOND_LOOK_MS: 150,
  BEFORE_SEND: { quiet: 500, atMost: 15_000 },
  AFTER_STEER: { quiet: 400, atMost: 3000 },
  /** A person who has typed this lately is still typing, and prompts wait for him. */
  TYPING_PAUSE_MS: 3000,
  TYPING_MAX_WAIT_MS: 60_000,
  /** How long the key that stops a turn is given, before it is pressed again. */
  STOP_PRESS: { quiet: 150, atMost: 800 },
  WORK_SILENCE_MS: 2000,
  /** An agent has begun to work on a prompt this long after it has taken it. */
  TURN_START_MS: 1500,
  /** An agent that still works after this is ended. */
  STOP_MAX_MS: 5000,
};

const PROMPT_WINDOW = 4000;
const IDLE_WINDOW = 20_000;

/** The CLI answers this one on its screen, without a turn. */
const isEffortCommand = (text: string) => /^\/effort (?:low|medium|high)$/.test(text);

const isMenu = (prompt: PendingPrompt | null): prompt is Menu => prompt !== null && 'pointer' in prompt;

interface SessionOptions {
  paneId: string;
  adapter: AgentAdapter;
  terminal: Terminal;
  /** Only agents have one. */
  screen?: Screen;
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
  readonly #typist: Typist;
  readonly #cli: TerminalTraits;
  #watcher: PaneWatcher | undefined;
  #flowTimer: NodeJS.Timeout | undefined;
  #booted = false;
  /** An input line or a menu was recognised: this version of the CLI draws as we know it. */
  #hasShownInput = false;
  #seenQuestion: PendingPrompt | null = null;
  #isTyping = false;
  /** At the last look since the status has changed. */
  #hasSeenWork = false;
  /** Since the turn began. */
  #hasShownWork = false;
  /** By our own Escape, and nothing was sent since: when, and what the person had begun to type. */
  #stoppedTurn: { at: number; draft: string | undefined; wasOurs: boolean } | undefined;
  /** The last prompt came from here, and not from the keys of the person. */
  #isOurTurn = false;
  #pending: PendingPrompt | null = null;
  #lastStatus: PaneStatus = 'starting';
  /** How much was printed since the last answer. An older question on the screen is answered already. */
  #sinceAnswer = 0;
  #sends: Promise<unknown> = Promise.resolve();
  #statusFromFiles = false;
  /** Until the next turn: what the program wrote down before it was interrupted is often read only later. */
  #isInterrupted = false;
  #interrupts = 0;
  /** By the person, in the terminal. */
  #lastKeyAt = -Infinity;
  /** What he types while a prompt of ours stands in the input line. */
  #heldKeys: string[] | undefined;
  #stopping: Promise<void> | undefined;
  /** The last prompt, until the CLI writes of an answer. */
  #unanswered: { text: string; takenAt: number } | undefined;
  #closed = false;

  constructor(options: SessionOptions) {
    this.#options = options;
    const { timings, adapter, scrollbackCap, terminal, screen } = options;
    this.#cli = terminalTraits(adapter.id);
    this.#typist = new Typist({ adapter: adapter.id, terminal, screen, timings });
    this.#terminal = terminal;
    this.#buffer = new ScrollbackBuffer(scrollbackCap);
    this.#quiet = new SilenceTimer(() => timings.READY_QUIET_MS, this.#onQuiet);
    this.#idle = new SilenceTimer(this.#idleQuietMs, this.#onIdle);
    this.#questions = new TerminalQuestions({
      write: (answer) => terminal.write(answer),
      screen: () => ({ text: this.#buffer.tail(IDLE_WINDOW), rows: terminal.rows }),
    });
    this.#readyCeiling = setTimeout(this.#onReadyCeiling, timings.READY_MAX_WAIT_MS).unref();
  }

  start(watcher: PaneWatcher | undefined): void {
    this.#watcher = watcher;
    watcher?.start();
    this.#setStatus('idle');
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
    return this.#redraws ? '' : this.#buffer.droppedModes;
  }
  get scrollback(): string {
    return this.#redraws ? this.#options.screen!.picture() : this.#buffer.toString();
  }
  /** A CLI redraws only what changes, so the end of its output alone no longer draws its screen. */
  get #redraws(): boolean {
    return this.#buffer.hasDropped && this.#options.screen !== undefined;
  }
  get screenText(): string | null {
    return this.#options.screen?.text() ?? null;
  }

  readonly #emit = (event: PaneEvent): void => {
    if (event.type === 'status') {
      this.#lastStatus = event.status;
      this.#hasSeenWork = false; // the end of a turn is told a moment before it shows
    }
    this.#options.sink(event);
  };

  /** The sink of the watcher. Once it tells the status, the screen is only a safety. */
  readonly onWatched = (event: PaneEvent): void => {
    if (event.type === 'metrics' || event.type === 'tool_use') this.#unanswered = undefined;
    if (event.type === 'status') this.#statusFromFiles = true;
    // The line of the call that asks is often read after its menu is on the screen.
    if (event.type === 'status' && isMenu(this.#pending) && menuOn(this.#rows())) return;
    if (event.type === 'status' && this.#isInterrupted && event.status !== 'idle') return;
    this.#emit(event);
    if (event.type === 'status' && this.#isBusy) this.#idle.touch(); // the screen may have come to rest long before
  };

  /** An agent at work never stands still. Where its screen does, the words may be those of a text that it shows. */
  get #isAtWork(): boolean {
    const { screen, timings } = this.#options;
    if (!screen) return false;
    if (this.#cli.workingTitle?.test(screen.title)) return true;
    return this.#typist.silentMs < timings.WORK_SILENCE_MS && showsWork(screen.rows());
  }

  /** Whether a prompt would come in the middle of a turn. One that has only just begun shows a moment later. */
  async #isInTurn(): Promise<boolean> {
    if (this.#cli.isPlain) return false;
    if (!this.#isBusy || this.#stoppedTurn) return this.#isAtWork;
    const isFree = () => this.#hasShownInput && this.#cli.hasKnownScreen && waitsForPrompt(this.#rows());
    const sinceTaken = performance.now() - (this.#unanswered?.takenAt ?? 0);
    await this.#typist.until(() => this.#isAtWork || !isFree(), this.#options.timings.TURN_START_MS - sinceTaken);
    return this.#isAtWork || !isFree();
  }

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
    this.#typist.heard();
    this.#sinceAnswer += chunk.length;
    this.#quiet.touch();
    this.#buffer.append(chunk);
    this.#options.screen?.write(chunk);
    this.#questions.printed(chunk);
    for (const event of this.#options.adapter.parseChunk(this.#options.paneId, chunk)) this.#emit(event);

    if (this.#cli.isPlain) return;
    this.#flowTimer ??= setTimeout(this.#onFlow, this.#options.timings.FLOW_LOOK_MS);
    // The cheap conditions come first: this runs on every chunk.
    const isNews = this.#booted && (this.#lastStatus === 'idle' || !this.#hasShownWork);
    if (isNews && !this.#statusFromFiles && this.#cli.isQuiescent && agentBusyIn(chunk)) {
      this.#hasShownWork = true;
      this.#idle.stop(); // it may be set for the longer wait
      if (this.#lastStatus === 'idle') this.#setStatus('thinking'); // a turn that the user started by typing
    }
    this.#idle.touch();
  };

  #rows(): string[] {
    return this.#options.screen?.rows() ?? [];
  }

  /** A program that has drawn nothing yet is still loading, and what is typed then is lost. */
  readonly #onReadyCeiling = () => {
    const isBlank = this.#cli.hasKnownScreen && this.#rows().every((row) => !row);
    if (isBlank) this.#readyCeiling.refresh();
    else this.#ready.resolve();
  };

  readonly #onQuiet = () => {
    this.#lookForPrompt();
    // On a busy machine, a CLI is silent for seconds before it reads keys.
    const isKnown = this.#cli.hasKnownScreen;
    this.#hasShownInput ||= isKnown && inputLineOn(this.#rows()) !== null;
    if (!isKnown || this.#hasShownInput) this.#ready.resolve();
    this.#booted = true;
    const isShellIdle = () => looksLikeShellPrompt(this.#buffer.tail(PROMPT_WINDOW));
    if (this.#cli.isPlain && !this.#pending && this.#isBusy && isShellIdle()) this.#setStatus('idle');
  };

  /** The screen may be half drawn, so a question counts when it is seen twice. */
  readonly #onFlow = () => {
    this.#flowTimer = undefined;
    void this.#watcher?.look?.();
    this.#lookForWork();
    const [before, now] = [this.#seenQuestion, questionOn(this.#rows())];
    this.#seenQuestion = now;
    const isNews = now && !isSameQuestion(now, before) && !isSameQuestion(now, this.#pending);
    if (isNews) this.#flowTimer = setTimeout(this.#onFlow, this.#options.timings.SECOND_LOOK_MS);
    if (isSameQuestion(now, before) || (!now && !before && isMenu(this.#pending))) this.#lookForPrompt();
  };

  /** An agent also begins by itself, as when a command in its background ends: it is never called idle then. */
  #lookForWork() {
    const wasAtWork = this.#hasSeenWork;
    this.#hasSeenWork = this.#isAtWork;
    if (!wasAtWork || !this.#hasSeenWork || this.#lastStatus !== 'idle' || this.#stopping || this.#isTyping) return;
    this.#isInterrupted = false;
    this.#hasShownWork = true;
    this.#setStatus('thinking');
    this.#statusFromFiles = false; // until they tell more
    this.#idle.touch();
  }

  #promptOnScreen(): PendingPrompt | null {
    const findMenu = (lines: readonly string[]) =>
      questionOn(this.#rows()) ?? (this.#cli.hasKnownScreen ? null : printedMenu(lines));
    // The output tells that it was said since the last answer, and the screen in which words.
    const findLimit = (lines: readonly string[]) => {
      const found = detectUsageLimit(lines);
      return found && this.#cli.hasKnownScreen ? this.#limitOnScreen() : found;
    };
    return detectPrompt(this.#buffer.tail(Math.min(PROMPT_WINDOW, this.#sinceAnswer)), findMenu, findLimit);
  }

  #limitOnScreen(): PendingPrompt | null {
    const rows = this.#rows();
    const paragraphs = rows
      .slice(0, inputLineOn(rows)?.row)
      .join('\n')
      .split(/\n{2,}/);
    return paragraphs.map((text) => detectUsageLimit(text.split('\n'))).findLast(Boolean) ?? null;
  }

  #lookForPrompt() {
    if (this.#isTyping) return;
    const prompt = this.#promptOnScreen();
    if (!prompt) {
      if (this.#pending) this.#setPending(null);
    } else if (prompt.question === this.#pending?.question) {
      this.#pending = prompt;
    } else {
      this.#setStatus('waiting_for_input');
      this.#setPending(prompt);
      this.#hasShownInput ||= isMenu(prompt);
      this.#ready.resolve();
    }
  }

  readonly #idleQuietMs = () => {
    const { timings } = this.#options;
    if (this.#statusFromFiles || !(this.#cli.isQuiescent || this.#hasShownInput)) return timings.ROLLOUT_IDLE_SAFETY_MS;
    return this.#cli.startsLate && !this.#hasShownWork ? timings.UNSTARTED_IDLE_QUIET_MS : timings.AGENT_IDLE_QUIET_MS;
  };

  readonly #onIdle = () => {
    if (!this.#isBusy || this.#pending || this.#isTyping) return;
    const isIdle =
      this.#hasShownInput && this.#cli.hasKnownScreen
        ? waitsForPrompt(this.#rows())
        : looksLikeAgentIdle(this.#options.adapter.id, this.#buffer.tail(IDLE_WINDOW));
    if (isIdle) this.#setStatus('idle');
  };

  #watchScreenForIdle() {
    if (this.#cli.hasGapsInFiles) this.#statusFromFiles = false;
    this.#idle.stop();
    if (!this.#cli.isPlain) this.#idle.touch();
  }

  /** Hands over one prompt. Those of one pane go one after the other. */
  send(prompt: string, options: SendOptions = {}): Promise<Delivery> {
    const interrupts = this.#interrupts;
    const isWithdrawn = () => this.#interrupts > interrupts;
    const { promise, resolve, reject } = Promise.withResolvers<Delivery>();
    this.#sends = this.#sends
      .then(() => this.#send(prompt, options, isWithdrawn, () => resolve('taken')))
      .then(resolve, reject);
    return promise;
  }

  async #send(
    prompt: string,
    { mayInterrupt = true, background }: SendOptions,
    isWithdrawn: () => boolean,
    /** The caller need not wait until the person's own text is back. */
    onTaken: () => void,
  ): Promise<Delivery> {
    const { timings } = this.#options;
    const typist = this.#typist;
    const refusal = (): Delivery | undefined => {
      if (!this.#terminal.running || this.#closed || isWithdrawn()) return 'takenBack';
      return this.#pending ? 'asks' : undefined;
    };

    await this.#ready.promise;
    const isTyping = () => performance.now() - this.#lastKeyAt < timings.TYPING_PAUSE_MS;
    if (!this.#cli.isPlain)
      await typist.until(() => !isTyping() || refusal() !== undefined, timings.TYPING_MAX_WAIT_MS);
    await this.#stopping;
    if (refusal()) return refusal()!;
    if (!mayInterrupt && !this.#cli.isPlain && (this.#isBusy || this.#isAtWork)) return 'busy';
    // A running turn is stopped, so that the new prompt is heard.
    if (await this.#isInTurn()) {
      await this.#stopTurn();
      await typist.silence(timings.AFTER_STEER);
      if (refusal()) return refusal()!;
    }
    const isQuiet = () => typist.silentMs >= timings.BEFORE_SEND.quiet;
    const awaitsInputLine = this.#hasShownInput && this.#cli.hasKnownScreen;
    const isInSight = () => !awaitsInputLine || inputLineOn(this.#rows()) !== null || menuOn(this.#rows()) !== null;
    // The pane may be too low for the line.
    const takesKeys = () => isInSight() || typist.silentMs >= timings.WORK_SILENCE_MS;
    await typist.until(() => refusal() !== undefined || (isQuiet() && takesKeys()), timings.BEFORE_SEND.atMost);
    // This silence is shorter than the one after which questions are looked for, and the prompt would answer them.
    if (!refusal() && (isQuiet() || questionOn(this.#rows()))) this.#lookForPrompt();
    if (refusal()) return refusal()!;
    this.#heldKeys = [];
    try {
      const returned = await this.#returnedPrompt();
      const draft = returned ? undefined : await typist.setAside();
      const forgotten = this.#stoppedTurn && this.#cli.forgetsStoppedPrompt ? this.#unanswered?.text : undefined;
      const known = [forgotten, background].filter(Boolean).join('\n\n');
      const isTaken = await this.#submit(returned ? `\n\n${prompt}` : prompt, known, isWithdrawn);
      if (isTaken && !isWithdrawn()) onTaken();
      if (!isTaken && !this.#pending) await typist.clearInput();
      if (draft && !this.#pending) await typist.bringBack(draft);
      return isTaken && !isWithdrawn() ? 'taken' : (refusal() ?? 'takenBack');
    } finally {
      const held = this.#heldKeys;
      this.#heldKeys = undefined;
      for (const keys of held) this.write(keys);
    }
  }

  /**
   * Claude puts a prompt whose turn was stopped early back into its input line. When an interruption has stopped it, it is
   * cleared away; when a newer prompt has, it stays, and they go together: it was reported as taken.
   */
  async #returnedPrompt(): Promise<boolean> {
    const stoppedAt = this.#stoppedTurn;
    if (!stoppedAt?.wasOurs || !this.#cli.restoresPrompt || this.#lastKeyAt > stoppedAt.at) return false;
    const { typed } = this.#typist;
    if (!typed || typed.text === stoppedAt.draft) return false;
    if (this.#isInterrupted) await this.#typist.clearInput();
    return !this.#isInterrupted;
  }

  async #submit(prompt: string, background: string, isWithdrawn: () => boolean): Promise<boolean> {
    const shellPastes = prompt.includes('\t') && this.#shellTakesPaste();
    const isSeen = await this.#typist.enterText(prompt, { background, shellPastes });
    if (menuOn(this.#rows())) this.#lookForPrompt(); // it has come during the paste
    if (!isSeen || this.#pending || isWithdrawn()) return false;
    this.#stoppedTurn = undefined;
    this.#isOurTurn = true;
    if (!isEffortCommand(prompt)) this.#startTurn();
    const isTaken = await this.#whileTyping(() => this.#typist.pressEnter(() => this.#isAtWork, isWithdrawn));
    if (isTaken) {
      this.#unanswered = { text: [background, prompt].filter(Boolean).join('\n\n'), takenAt: performance.now() };
      return true;
    }
    if (!isWithdrawn() && this.#terminal.running && !this.#isAtWork) this.#setStatus('idle');
    this.#lookForPrompt();
    return false;
  }

  /** Also while another caller does so. The key may first close a list, leave a mode or scroll down. */
  #stopTurn(): Promise<void> {
    this.#stopping ??= this.#pressStop().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  async #pressStop(): Promise<void> {
    const { timings, paneId } = this.#options;
    const typist = this.#typist;
    const end = performance.now() + timings.STOP_MAX_MS;
    this.#stoppedTurn = { at: performance.now(), draft: typist.typed?.text, wasOurs: this.#isOurTurn };
    do {
      this.#terminal.write(this.#cli.interruptKey);
      this.#sinceAnswer = 0; // it also cancels a question that nobody has seen yet; one that outlives it is drawn again
      typist.heard();
      const { quiet, atMost } = timings.STOP_PRESS;
      await typist.until(() => !this.#isAtWork && typist.silentMs >= quiet, atMost);
    } while (this.#isAtWork && this.#terminal.running && performance.now() < end);
    if (!this.#isAtWork || !this.#terminal.running) return;
    this.#emit({ type: 'error', paneId, message: say('notStopped') });
    await this.#end();
  }

  /** At a typed tab, a shell would complete a word. It has this mode on while it reads a command. */
  #shellTakesPaste(): boolean {
    const output = this.#buffer.tail(PROMPT_WINDOW);
    return this.#cli.isPlain && output.lastIndexOf('\x1b[?2004h') > output.lastIndexOf('\x1b[?2004l');
  }

  /** Until keys have had their effect, the screen shows the past. */
  async #whileTyping<T>(type: () => Promise<T> | T): Promise<T> {
    this.#isTyping = true;
    const result = await type();
    this.#isTyping = false;
    this.#seenQuestion = null;
    if (this.#options.screen && this.#terminal.running && !this.#closed) {
      this.#quiet.touch(); // the next question may have come meanwhile
      this.#idle.touch();
    }
    return result;
  }

  #startTurn() {
    this.#isInterrupted = this.#hasShownWork = false;
    this.#setStatus('thinking');
    this.#watchScreenForIdle();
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

  async answer(choice: number | null, text: string | null): Promise<AnswerResult> {
    const prompt = this.#pending;
    if (!this.#terminal.running || !prompt || prompt.kind === 'password') return 'refused';
    const type = this.#typingOf(prompt, choice, text);
    if (!type) return 'refused'; // the question stays
    this.#resolvePending();
    this.#startTurn(); // before the first key, or it would overwrite a quick end of the turn
    if (await this.#whileTyping(type)) return 'taken';
    this.#lookForPrompt();
    if (!this.#pending) await this.#typist.clearInput();
    return 'ignored';
  }

  /** null when the question takes no such answer. */
  #typingOf(prompt: PendingPrompt, choice: number | null, text: string | null): (() => Promise<boolean>) | null {
    const typist = this.#typist;
    if (choice !== null) {
      if (choice < 1 || choice > Math.max(1, prompt.choices.length)) return null;
      if (isMenu(prompt)) return () => typist.choose(prompt, choice - 1);
      return () => {
        this.#terminal.write(keysFor(prompt, choice));
        return typist.goesOnFrom(prompt);
      };
    }
    if (text === null) return null;
    // A menu ignores the text, and its Enter would choose the default.
    if (isMenu(prompt) && this.#cli.hasKnownScreen) {
      return takesOwnWords(prompt) ? () => typist.answerInOwnWords(prompt, text) : null;
    }
    return async () => (await typist.enterText(text)) && typist.pressEnter(() => this.#isAtWork);
  }

  write(data: string): void {
    if (!this.#terminal.running) return;
    // The terminal on screen also talks by itself: focus, cursor position. That answers nothing.
    if (!isTerminalReport(data)) {
      if (this.#heldKeys) return void this.#heldKeys.push(data);
      this.#lastKeyAt = data.endsWith('\r') ? -Infinity : performance.now();
      if (data.includes('\r')) {
        this.#isInterrupted = this.#isOurTurn = false;
        this.#stoppedTurn = undefined;
      }
      const cancels = data === ESC || data === CTRL_C;
      if (cancels || data.includes('\r') || this.#pending?.keys?.includes(data)) this.#sinceAnswer = 0;
      if (cancels || this.#pending) this.#watchScreenForIdle();
      if (this.#pending) {
        this.#setPending(null);
        if (this.#options.screen) this.#quiet.touch(); // a menu may ignore the key, and print nothing
      }
    }
    if (this.#questions.accepts(data)) this.#terminal.write(data);
  }

  /** Also takes back the prompts that are on their way. */
  async interrupt(): Promise<boolean> {
    if (!this.#terminal.running) return false;
    this.#interrupts++;
    const earlierSends = this.#sends;
    this.#isInterrupted = true;
    this.#unanswered = undefined;
    // In an idle agent, the key could clear what the person has typed.
    if (this.#cli.isPlain || this.#pending || this.#isBusy || this.#isAtWork) await this.#stopTurn();
    await earlierSends;
    if (this.#isAtWork) await this.#stopTurn();
    if (this.#terminal.running) this.#setStatus('idle');
    return true;
  }

  resize(cols: number, rows: number): void {
    this.#terminal.resize(cols, rows);
    this.#options.screen?.resize(cols, rows);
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
    clearTimeout(this.#flowTimer);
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
    if (settle) await this.#end();
    else await this.#terminal.end(this.#cli.isPlain);
    await this.#options.release();
  }

  async #end(): Promise<void> {
    await this.#terminal.end(this.#cli.isPlain);
    if (!this.#terminal.running) return;
    await Promise.race([this.#exited.promise, sleep(KILL_GRACE_MS + 250, undefined, { ref: false })]);
  }
}
