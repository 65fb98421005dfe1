import type { AgentAdapter } from '@halvek/adapters/adapter';
import { terminalTraits, type TerminalTraits } from '@halvek/adapters/specs';
import { isWorking, type PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { pressesEnter } from '@halvek/shared/terminalReport';
import {
  awaitsReset,
  type InputLine,
  inputLineAt,
  inputLineOn,
  isMenu,
  isSameQuestion,
  isView,
  menuOn,
  questionOn,
  saidSincePrompt,
  showsWork,
  viewOn,
  waitsForPrompt,
} from './agentScreen.ts';
import type { PaneSink, PendingPrompt } from './contract.ts';
import {
  agentBusyIn,
  detectPrompt,
  detectUsageLimit,
  isClaudesWord,
  lastRow,
  looksLikeAgentIdle,
  printedMenu,
  quotesNotice,
} from './detect.ts';
import type { Terminal } from './pty.ts';
import type { Screen } from './screen.ts';
import type { ScrollbackBuffer } from './scrollback.ts';
import { awaitsMore, restsAtPrompt } from './shellRest.ts';
import { SilenceTimer } from './silence.ts';

/** What the files of a CLI tell. "heard" is a prompt that it has written down, from whomever it came. */
export type WatchedEvent = PaneEvent | { type: 'heard'; paneId: string; text: string };
export type WatcherSink = (event: WatchedEvent) => void;

/** Follows the file in which a CLI writes down what it does, and reports it. */
export interface PaneWatcher {
  start(): void;
  /** The program has printed something, so it may have begun another file. */
  look?(): void | Promise<void>;
  /** Reads to the end of the file at once: the program has ended. */
  flush(): void;
  dispose(): void;
  /** Its sub-agents are at work, also while it rests itself. */
  readonly delegates?: boolean;
  /** All that the agent has said since the last prompt, also after its program has ended. */
  lastAnswer?(): Promise<string>;
}

export const OBSERVING_TIMINGS = {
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
  /** Some print their question before they have the terminal hide the answer. */
  SHELL_FLOW_LOOK_MS: 20,
  /** A question that was seen once is looked at again this soon, so that it is known within a second. */
  SECOND_LOOK_MS: 150,
  /** An agent at work is never silent for longer. */
  WORK_SILENCE_MS: 2000,
  /** Nor does the title of one that moves it stand still for so long. */
  TITLE_STANDS_MS: 4000,
};

/** Escape and Ctrl-C. */
export const CANCELLING_KEYS = ['\x1b', '\x03'];

const NO_COMMAND = /^\W*(?:Unknown|Unrecognized) command/;
/** The first one: behind it, the CLI may suggest another. */
const COMMAND = /\/\S*[^\s.'"]/;

/** Both are read by the user and the maestro. */
const AT_LIMIT = 'Usage limit reached. The agent goes on by itself when it is reset.';
const NOT_STOPPED =
  'Not stopped yet, as the user has begun to type there. The agent is stopped once that text is cleared; until then, it goes on by itself when its limit is reset.';

const PROMPT_WINDOW = 4000;
const IDLE_WINDOW = 20_000;

interface ObserverOptions {
  paneId: string;
  adapter: AgentAdapter;
  terminal: Pick<Terminal, 'foreground' | 'keyMode'>;
  output: ScrollbackBuffer;
  /** Only agents have one. */
  screen: Screen | undefined;
  sink: PaneSink;
  timings: typeof OBSERVING_TIMINGS;
  /** How long the program has printed nothing. */
  silentMs: () => number;
}

/**
 * What a pane's program does: its status, what it asks, and whether it listens, by its output, its screen and the files
 * that it writes. Nothing is typed here. Who types says so, as the screen shows the past until keys have had their effect.
 */
export class ProgramObserver {
  readonly #options: ObserverOptions;
  readonly #cli: TerminalTraits;
  readonly #quiet: SilenceTimer;
  readonly #idle: SilenceTimer;
  readonly #readyCeiling: NodeJS.Timeout;
  readonly #ready = Promise.withResolvers<void>();
  #watcher: PaneWatcher | undefined;
  #flowTimer: NodeJS.Timeout | undefined;
  #booted = false;
  #isReady = false;
  /** This version leaves the terminal's cursor in its input line, which then tells where keys go. */
  #parksCursor = false;
  /** An input line or a menu was recognised. */
  #hasShownInput = false;
  #seenQuestion: PendingPrompt | null = null;
  #pending: PendingPrompt | null = null;
  /** It was at work when the person was asked to close a view over it, and has told of no end since. */
  #worksBelowView = false;
  #lastStatus: PaneStatus = 'starting';
  /** At the last look since the status has changed. */
  #hasSeenWork = false;
  /** Since the turn began. */
  #hasShownWork = false;
  /** Since its program has started. After a restart, a notice of before still stands there. */
  #hasWorked = false;
  #statusFromFiles = false;
  /** How much was printed since the last answer. An older question on the screen is answered already. */
  #sinceAnswer = 0;
  /** The person has pressed keys in the input line of a resting agent, and no turn has begun since: a menu is theirs. */
  #isWithPerson = false;
  /** At the last look, it waited for a prompt: the echo of what the person types there since is no work. */
  #showsRest = false;
  /** The person has pressed Escape or Ctrl-C since the turn began. */
  #mayBeStopped = false;
  #isTyping = false;
  #isStopping = false;
  #hasEnded = false;
  /** Until the next turn: what the program wrote down before it was interrupted is often read only later. */
  #isInterrupted = false;
  /** The shell's prompt, where it looks like that of an open quote, as ">" does. */
  #promptRow: string | undefined;
  /** Counts what it prints and is given: what was seen before may be over. */
  #changes = 0;

  constructor(options: ObserverOptions) {
    this.#options = options;
    const { timings, adapter } = options;
    this.#cli = terminalTraits(adapter.id);
    this.#quiet = new SilenceTimer(() => timings.READY_QUIET_MS, this.#onQuiet);
    this.#idle = new SilenceTimer(this.#idleQuietMs, this.#onIdle);
    this.#readyCeiling = setTimeout(this.#becomeReady, timings.READY_MAX_WAIT_MS).unref();
  }

  start(watcher: PaneWatcher | undefined): void {
    this.#watcher = watcher;
    watcher?.start();
    this.setStatus('idle');
  }

  /** Once it listens. */
  get ready(): Promise<void> {
    return this.#ready.promise;
  }
  get isReady(): boolean {
    return this.#isReady;
  }
  /** What is typed into a program that has drawn nothing yet is lost. */
  get isBlank(): boolean {
    return this.#cli.hasKnownScreen && this.rows().every((row) => !row);
  }
  /** Where a prompt would be typed; null while keys go elsewhere. */
  get input(): InputLine | null {
    const { screen } = this.#options;
    if (!screen || !this.#cli.hasKnownScreen) return null;
    const rows = screen.rows();
    const isElsewhere = this.#cli.showsCursor ? !screen.showsCursor : menuOn(rows) !== null;
    const found = isElsewhere ? null : inputLineAt(rows, screen.cursorRow);
    this.#parksCursor ||= found !== null;
    return this.#parksCursor ? found : inputLineOn(rows);
  }
  /** Keys go to a view or an editor of the person's. Only a CLI that leaves its cursor in its input line tells. */
  get isCovered(): boolean {
    return this.#parksCursor && this.input === null && this.question === null;
  }
  /** Below a view, an agent at work has moved its title since. Behind an editor, which gets all keys, it does nothing. */
  mayRestBehindEditor(since: number): boolean {
    const titledAt = this.#options.screen?.titledAt;
    return this.#cli.restsBehindEditor === true && titledAt !== undefined && titledAt < since && this.isCovered;
  }
  /** What it asks on its screen. What is typed into its input line may look the same. */
  get question(): PendingPrompt | null {
    if (this.#isWithPerson || (this.#cli.showsCursor && this.#parksCursor && this.input)) return null;
    return questionOn(this.rows());
  }
  /** Since its last turn began. */
  get isInterrupted(): boolean {
    return this.#isInterrupted;
  }
  /** What it asks. */
  get pending(): PendingPrompt | null {
    return this.#pending;
  }
  /** It hears no prompt before the answer. */
  get holdsPrompts(): boolean {
    return this.#pending !== null && !this.#pending.isNotice;
  }
  rows(): string[] {
    return this.#options.screen?.rows() ?? [];
  }
  /** This version of the CLI draws as we know it, so its screen can be believed. */
  get drawsAsKnown(): boolean {
    return this.#hasShownInput && this.#cli.hasKnownScreen;
  }

  /** The person has pressed a key at its question: nothing else tells that it goes on, or still asks. */
  get mayBeAnswered(): boolean {
    return this.#lastStatus === 'waiting_for_input' && !this.#pending;
  }
  /** By its status. */
  get isBusy(): boolean {
    if (this.#lastStatus === 'waiting_for_input' && isView(this.#pending)) return this.#worksBelowView;
    return this.mayBeAnswered || isWorking(this.#lastStatus);
  }

  /** By its screen. An agent at work never stands still: where it does, the words may be those of a text that it shows. */
  get isAtWork(): boolean {
    const { screen, timings, silentMs } = this.#options;
    if (!screen) return false;
    if (this.#cli.workingTitle?.test(screen.title)) return true;
    return silentMs() < timings.WORK_SILENCE_MS && showsWork(screen.rows());
  }

  /** Its sub-agents work, which its files tell, while the screen shows an agent at rest. */
  get delegates(): boolean {
    return this.#watcher?.delegates === true;
  }

  /** In a low pane, only its title tells that it works. */
  get #restsOnScreen(): boolean {
    return this.drawsAsKnown && !this.isAtWork && waitsForPrompt(this.rows());
  }

  /** It stands at its usage limit, and goes on by itself once that is reset. */
  get awaitsReset(): boolean {
    return this.#hasWorked && !this.isCovered && !this.isAtWork && awaitsReset(this.rows());
  }

  readonly #emit = (event: PaneEvent): void => {
    if (event.type === 'status') {
      this.#lastStatus = event.status;
      this.#hasSeenWork = false; // the end of a turn is told a moment before it shows
      if (isWorking(event.status)) {
        this.#isWithPerson = false;
        this.#hasWorked = true;
      }
    }
    this.#options.sink(event);
  };
  setStatus(status: PaneStatus): void {
    this.#emit({ type: 'status', paneId: this.#options.paneId, status });
  }
  #setPending(prompt: PendingPrompt | null) {
    this.#pending = prompt;
    this.#emit({ type: 'prompt', paneId: this.#options.paneId, kind: prompt?.kind ?? null });
  }

  /** What the watcher reports. Once it tells the status, the screen is only a safety. */
  watched(event: PaneEvent): void {
    // What begins may be over by the time that it is read, as after a quick Escape: then only the screen tells, in a moment.
    const mayBeOver = () => this.#mayBeStopped || this.#restsOnScreen;
    if (event.type === 'status') this.#statusFromFiles = event.status !== 'thinking' || !mayBeOver();
    // The line of the call that asks is often read after its menu is on the screen.
    if (event.type === 'status' && isMenu(this.#pending) && menuOn(this.rows())) return;
    if (event.type === 'status' && this.#isInterrupted && event.status !== 'idle') return;
    this.#emit(event);
    if (event.type === 'status' && this.isBusy) this.#idle.touch(); // the screen may have come to rest long before
  }

  /** It has printed this, which is in the output and on the screen already. What is no news ends no silence. */
  printed(chunk: string, isNews: boolean): void {
    this.#sinceAnswer += chunk.length;
    for (const event of this.#options.adapter.parseChunk(this.#options.paneId, chunk)) this.#emit(event);
    if (!isNews) return;
    this.#changes++;
    this.#quiet.touch();

    if (this.#cli.isPlain) {
      this.#flowTimer ??= setTimeout(this.#onShellFlow, this.#options.timings.SHELL_FLOW_LOOK_MS);
      return;
    }
    this.#flowTimer ??= setTimeout(this.#onFlow, this.#options.timings.FLOW_LOOK_MS);
    // The cheap conditions come first: this runs on every chunk.
    const mayBegin = this.#booted && (this.#lastStatus === 'idle' || !this.#hasShownWork);
    if (mayBegin && !this.#statusFromFiles && this.#cli.isQuiescent && agentBusyIn(chunk)) {
      this.#hasShownWork = true;
      this.#showsRest = false;
      this.#idle.stop(); // it may be set for the longer wait
      if (this.#lastStatus === 'idle') this.setStatus('thinking'); // a turn that the user started by typing
    }
    if (!this.#showsRest) this.#idle.touch();
  }

  readonly #becomeReady = () => {
    this.#isReady = true;
    this.#ready.resolve();
  };

  readonly #onQuiet = () => {
    if (this.#cli.isPlain) return void this.#onShellQuiet();
    this.lookForPrompt();
    // On a busy machine, a CLI is silent for seconds before it reads keys.
    const isKnown = this.#cli.hasKnownScreen;
    this.#hasShownInput ||= this.input !== null;
    if (!isKnown || this.#hasShownInput) this.#becomeReady();
    this.#booted = true;
  };

  /** The person may begin at once to type what they are asked for, and the field below would show it. */
  readonly #onShellFlow = () => {
    this.#flowTimer = undefined;
    const mode = this.#options.terminal.keyMode();
    // Some hide what is typed while they only show how far they are: any other row is a question once it stands still.
    if (mode?.isHidden && !mode.byKey && /[:?：？]$/.test(lastRow(this.#sinceLastAnswer))) this.lookForPrompt();
  };

  async #onShellQuiet() {
    this.lookForPrompt();
    this.#becomeReady();
    if (this.#pending || this.#hasEnded) return;
    const { terminal, output } = this.#options;
    const shown = output.tail(PROMPT_WINDOW);
    if (!this.isBusy) {
      // Any other row may be that of a program, or hold what the person has begun to type.
      if (awaitsMore(shown)) this.#promptRow = lastRow(shown);
      return;
    }
    const changes = this.#changes;
    const isAtRest = await restsAtPrompt(terminal, shown, this.#promptRow);
    if (isAtRest && changes === this.#changes) this.setStatus('idle');
  }

  /** The screen may be half drawn, so a question counts when it is seen twice. */
  readonly #onFlow = () => {
    this.#flowTimer = undefined;
    void this.#watcher?.look?.();
    this.#lookForWork();
    this.#showsRest = this.isBusy && this.#restsOnScreen;
    const [before, now] = [this.#seenQuestion, this.question];
    this.#seenQuestion = now;
    const isNews = now && !isSameQuestion(now, before) && !isSameQuestion(now, this.#pending);
    if (isNews) this.#flowTimer = setTimeout(this.#onFlow, this.#options.timings.SECOND_LOOK_MS);
    const mayBeGone = !now && !before && (isMenu(this.#pending) || isView(this.#pending));
    if (isSameQuestion(now, before) || mayBeGone) this.lookForPrompt();
  };

  /** An agent also begins by itself, as when a command in its background ends: it is never called idle then. */
  #lookForWork() {
    const wasAtWork = this.#hasSeenWork;
    this.#hasSeenWork = this.isAtWork;
    if (!wasAtWork || !this.#hasSeenWork || this.#isStopping || this.#isTyping) return;
    // Its limit was reset, or its question answered in the terminal.
    const waits = this.#pending?.isLimit === true || this.mayBeAnswered;
    const goesOn = waits && !this.#isInterrupted && !this.question;
    if (this.#lastStatus !== 'idle' && !goesOn) return;
    if (this.#pending?.isLimit) this.#setPending(null);
    this.#isInterrupted = false;
    this.#hasShownWork = true;
    this.setStatus('thinking');
    this.#statusFromFiles = false; // until they tell more
    this.#idle.touch();
  }

  get #sinceLastAnswer(): string {
    return this.#options.output.tail(Math.min(PROMPT_WINDOW, this.#sinceAnswer));
  }

  #promptOnScreen(): PendingPrompt | null {
    const findMenu = (lines: readonly string[]) =>
      this.question ?? (this.#cli.hasKnownScreen ? null : printedMenu(lines));
    // The output tells that it was said since the last answer, or drawn anew; the screen, in which words, and to what.
    const findLimit = (lines: readonly string[]) => {
      const found = detectUsageLimit(lines);
      return found && this.#cli.hasKnownScreen ? this.#limitOnScreen() : found;
    };
    // Of a shell's programs, the terminal tells whether they ask for a password, but for what runs on other machines.
    const mode = this.#cli.isPlain ? this.#options.terminal.keyMode() : null;
    const isPassword = mode && !mode.byKey ? () => mode.isHidden : undefined;
    const found = detectPrompt(this.#sinceLastAnswer, findMenu, findLimit, isPassword);
    if ((found && !found.isLimit) || !this.awaitsReset) return found;
    const notice = this.#limitOnScreen()?.question ?? AT_LIMIT; // a low pane has no room for it
    const question = this.#isInterrupted ? `${NOT_STOPPED}\n${notice}` : notice;
    return { kind: 'text', question, choices: [], isNotice: true, isLimit: true };
  }

  #limitOnScreen(): PendingPrompt | null {
    const said = saidSincePrompt(this.rows());
    const paragraphs = said
      .slice(Math.max(0, said.findLastIndex(isClaudesWord)))
      .filter((row) => !quotesNotice(row))
      .join('\n')
      .split(/\n{2,}/);
    return paragraphs.map((text) => detectUsageLimit(text.split('\n'))).findLast(Boolean) ?? null;
  }

  /** Looks now for what its files tell. */
  look(): void {
    void this.#watcher?.look?.();
  }

  /** Looks now whether it asks something. */
  lookForPrompt(): void {
    if (this.#isTyping || this.#hasEnded) return;
    const wasView = isView(this.#pending);
    const found = this.#promptOnScreen();
    // The words of a limit may also stand above the view.
    const prompt = wasView && !this.input && (!found || found.isLimit) ? this.#pending : found;
    if (!prompt) {
      if (this.#pending) {
        this.#setPending(null);
        this.#watchScreenForIdle(); // it may print nothing more
      }
      if (wasView && this.#lastStatus === 'waiting_for_input') this.setStatus(this.isAtWork ? 'thinking' : 'idle');
    } else if (prompt.question === this.#pending?.question) {
      this.#pending = prompt;
    } else {
      this.setStatus('waiting_for_input');
      this.#setPending(prompt);
      this.#hasShownInput ||= isMenu(prompt);
      this.#becomeReady();
    }
  }

  /** It says that it has no such command, as of a prompt that begins with the path of a page. */
  rejectsCommand(text: string): boolean {
    const command = COMMAND.exec(text)?.[0];
    return (
      command !== undefined && this.rows().some((row) => NO_COMMAND.test(row) && COMMAND.exec(row)?.[0] === command)
    );
  }

  /** The person has left something open, and a prompt can't be typed: from now on the pane says so. */
  askToCloseView(): void {
    if (this.#hasEnded) return;
    this.#worksBelowView = this.isBusy || this.isAtWork;
    this.setStatus('waiting_for_input');
    this.#setPending(viewOn(this.rows()));
  }

  readonly #idleQuietMs = () => {
    const { timings } = this.#options;
    if (this.#statusFromFiles || !(this.#cli.isQuiescent || this.#hasShownInput)) return timings.ROLLOUT_IDLE_SAFETY_MS;
    return this.#cli.startsLate && !this.#hasShownWork ? timings.UNSTARTED_IDLE_QUIET_MS : timings.AGENT_IDLE_QUIET_MS;
  };

  readonly #onIdle = () => {
    if (!this.isBusy || this.#pending || this.#isTyping || this.delegates) return;
    const { adapter, output } = this.#options;
    const isIdle = this.drawsAsKnown ? this.#restsOnScreen : looksLikeAgentIdle(adapter.id, output.tail(IDLE_WINDOW));
    if (isIdle) return this.setStatus('idle');
    if (!this.#showsRest) return;
    this.#showsRest = false; // it has gone on since the last look
    this.#idle.touch();
  };

  #watchScreenForIdle() {
    if (this.#cli.hasGapsInFiles) this.#statusFromFiles = false;
    this.#idle.stop();
    this.#showsRest = false;
    if (!this.#cli.isPlain) this.#idle.touch();
  }

  /** It is given something to do. */
  startTurn(): void {
    this.#isInterrupted = this.#hasShownWork = this.#mayBeStopped = false;
    this.#changes++;
    this.setStatus('thinking');
    this.#watchScreenForIdle();
  }

  /** What it does is to end, by the person's wish. */
  interrupted(): void {
    this.#isInterrupted = true;
  }

  /** It could not be stopped, and need not be any more. */
  mayGoOn(): void {
    this.#isInterrupted = false;
    this.lookForPrompt();
  }

  /** What it asks was answered, or is asked no longer. */
  dropQuestion(): void {
    this.ignoreOlderQuestions();
    if (this.#pending) this.#setPending(null);
  }

  /** Also those that nobody has seen yet. One that is still open is drawn again. */
  ignoreOlderQuestions(): void {
    this.#sinceAnswer = 0;
  }

  /** Whether these keys hand in what stands in the input line. Behind a "\\", Enter only begins another row of it. */
  handsIn(keys: string): boolean {
    const { screen } = this.#options;
    return pressesEnter(keys) && !(this.input && screen?.rows()[screen.cursorRow]?.endsWith('\\'));
  }

  /** The person has pressed these keys in the terminal. */
  pressed(keys: string, isEnter: boolean): void {
    if (isEnter && !this.isCovered) this.#isInterrupted = false; // in an editor, it only begins a line
    if (!this.isBusy && (isEnter || !this.#isWithPerson)) {
      const { input } = this;
      if (input && this.#parksCursor) this.#isWithPerson = !isEnter || input.text.startsWith('/');
    }
    const cancels = CANCELLING_KEYS.includes(keys);
    if (cancels || isEnter) this.#mayBeStopped = cancels;
    if (cancels || isEnter || this.#pending?.keys?.includes(keys)) this.#sinceAnswer = 0;
    if (cancels || this.#pending) this.#watchScreenForIdle();
    if (!this.#pending) return;
    if (!isView(this.#pending)) this.#setPending(null);
    if (this.#options.screen) this.#quiet.touch(); // a menu may ignore the key, and print nothing
  }

  /** Until keys have had their effect, the screen shows the past. */
  async whileTyping<T>(type: () => Promise<T> | T): Promise<T> {
    this.#isTyping = true;
    try {
      return await type();
    } finally {
      this.#isTyping = false;
      this.#seenQuestion = null;
      if (this.#options.screen && !this.#hasEnded) {
        this.#quiet.touch(); // the next question may have come meanwhile
        this.#idle.touch();
      }
    }
  }

  /** The work that still shows while a turn is being stopped is no news. */
  async whileStopping<T>(stop: () => Promise<T>): Promise<T> {
    this.#isStopping = true;
    return stop().finally(() => (this.#isStopping = false));
  }

  /** The program has ended, or is about to. */
  stop(): void {
    // The last request's tokens and costs belong to the budget: read them before the program counts as ended.
    this.#watcher?.flush();
    this.#watcher?.dispose();
    this.#watcher = undefined;
    this.#hasEnded = true;
    this.#changes++;
    this.#quiet.stop();
    this.#idle.stop();
    clearTimeout(this.#flowTimer);
    clearTimeout(this.#readyCeiling);
    this.#becomeReady();
  }
}
