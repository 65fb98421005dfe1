import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentAdapter } from '@halvek/adapters/adapter';
import { terminalTraits, type TerminalTraits } from '@halvek/adapters/specs';
import { isWorking } from '@halvek/shared/domain/pane';
import { isTerminalReport, isTyped } from '@halvek/shared/terminalReport';
import { KILL_GRACE_MS } from '../common/processGroup.ts';
import { isView, stillStarts, waitsForPrompt } from './agentScreen.ts';
import { Answerer, ANSWERING_TIMINGS } from './answerer.ts';
import type { AnswerResult, Delivery, PaneSink, PendingPrompt, RunningPane, SendOptions } from './contract.ts';
import { takesPaste } from './detect.ts';
import {
  CANCELLING_KEYS,
  OBSERVING_TIMINGS,
  type PaneWatcher,
  ProgramObserver,
  type WatchedEvent,
} from './programObserver.ts';
import { TYPING_MAX_WAIT_MS, TYPING_PAUSE_MS } from '../common/personTypes.ts';
import type { Terminal } from './pty.ts';
import { wordsOf } from './lastAnswer.ts';
import { HEARING_TIMINGS, isEffortCommand, Receipts, startsAnew } from './receipts.ts';
import type { Screen } from './screen.ts';
import { ScrollbackBuffer } from './scrollback.ts';
import { ShellLine } from './shellLine.ts';
import { type Stopped, Stopper, STOPPING_TIMINGS } from './stopper.ts';
import { say } from './texts.ts';
import { TerminalQuestions } from './terminalQuestions.ts';
import { Typist, TYPING_TIMINGS } from './typist.ts';

export const TIMINGS = {
  ...TYPING_TIMINGS,
  ...OBSERVING_TIMINGS,
  ...STOPPING_TIMINGS,
  ...HEARING_TIMINGS,
  ...ANSWERING_TIMINGS,
  BEFORE_SEND: { quiet: 500, atMost: 15_000 },
  /** A program that has shown nothing for so long gets no prompt. */
  LOADING_MAX_MS: 75_000,
  AFTER_STEER: { quiet: 400, atMost: 3000 },
  TYPING_PAUSE_MS,
  TYPING_MAX_WAIT_MS,
};

/** The end of the output that holds the last whole screen. */
const SCREEN_WINDOW = 20_000;

interface SessionOptions {
  paneId: string;
  adapter: AgentAdapter;
  terminal: Terminal;
  /** Only agents have one. */
  screen?: Screen;
  sink: PaneSink;
  scrollbackCap: number;
  timings: typeof TIMINGS;
  /** The person's own pane: they may have had its agent start a server. */
  isPersons?: boolean;
  /** It is taken away with the pane, and the program writes into it until its very end. */
  hasPrivateHome?: boolean;
  /** Gives the program the files that a prompt names, and answers the prompt as it can follow it. */
  handOver?: ((prompt: string) => Promise<string>) | undefined;
  /** Frees what the program was given: its login file, its configuration, its private home. */
  release: () => Promise<void>;
}

/** The CLIs would overlook the words: "/new page is blank" would end the conversation, and reach nobody. */
const seemsToStartAnew = (text: string) => /^\/(?:clear|new|reset)\s+\S/.test(text);

/** To "(y/n)", "(s/n)" and "(yes/no)". Any other text was meant for the shell. */
const YES_OR_NO = /^(?:y|yes|s|sim|n|no|não)$/i;

/** At a typed tab, a shell would complete a word. */
const needsPaste = (text: string) => /[\t\n]/.test(text);

/** Ctrl-Z. */
const SUSPEND = '\x1a';
/** The terminal on screen says so when the person goes elsewhere. */
const FOCUS_LOST = '\x1b[O';

/** Said to the maestro. */
const REFUSALS = {
  asks: 'it waits for an answer to what its terminal shows',
  view: 'the user has left a view open over its input line',
  ended: "the agent's program has ended",
  interrupted: 'it was interrupted before the agent had it',
  silent: "the agent's program has started, but shows nothing",
  works: 'it is at work, and has not stopped for this',
  draft: 'what the user has begun to type there could not be set aside',
  unheard: 'the agent did not take it',
};

/** Why a prompt may not be typed now, if so. */
type Refusal = () => Delivery | undefined;

/** The last thing that an agent was told, and what became of it. */
interface Turn {
  /** What the input line held, where it came from here, and not from the keys of the person. */
  ours?: string;
  /** Until the CLI writes of an answer. What the person has typed is known once it is written down. */
  unanswered?: { text: string; takenAt: number } | undefined;
  /** What it was told before that, and has not answered either: the person has typed on while it began to think. */
  earlier?: string | undefined;
  /** What it had not answered when it was stopped, and does not know any more. */
  forgotten?: string | undefined;
  /** By our own Escape. */
  stopped?: Stopped;
}

/** One program in its terminal, and what it is told, until the pane is closed. `ProgramObserver` knows what it does. */
export class TerminalSession implements RunningPane {
  readonly #options: SessionOptions;
  readonly #output: ScrollbackBuffer;
  readonly #program: ProgramObserver;
  readonly #questions: TerminalQuestions;
  readonly #exited = Promise.withResolvers<void>();
  readonly #terminal: Terminal;
  readonly #typist: Typist;
  readonly #stopper: Stopper;
  readonly #receipts: Receipts;
  readonly #answerer: Answerer;
  readonly #cli: TerminalTraits;
  /** Only shells have one. */
  readonly #shellLine: ShellLine | undefined;
  #turn: Turn = {};
  #sends: Promise<unknown> = Promise.resolve();
  #interrupts = 0;
  /** Whether the agent must not begin by itself. Until it is told something. */
  #mustRest: (() => boolean) | undefined;
  /** By the person, in the terminal. */
  #lastKeyAt = -Infinity;
  /** What it does, a turn or a dialog, shows a moment later. */
  #lastEnterAt = -Infinity;
  /** What he types while a prompt of ours stands in the input line. */
  #heldKeys: string[] | undefined;
  #refused: keyof typeof REFUSALS | null = null;
  #watcher: PaneWatcher | undefined;
  #closed = false;

  constructor(options: SessionOptions) {
    this.#options = options;
    const { paneId, timings, adapter, scrollbackCap, terminal, screen, sink } = options;
    this.#cli = terminalTraits(adapter.id);
    this.#typist = new Typist({ adapter: adapter.id, terminal, screen, timings, input: () => this.#program.input });
    this.#terminal = terminal;
    this.#output = new ScrollbackBuffer(scrollbackCap);
    if (this.#cli.isPlain) {
      const output = () => this.#output.tail(SCREEN_WINDOW);
      this.#shellLine = new ShellLine({ terminal, typist: this.#typist, output, settle: timings.AFTER_ECHO });
    }
    this.#program = new ProgramObserver({
      paneId,
      adapter,
      terminal,
      output: this.#output,
      screen,
      sink: (event) => {
        sink(event);
        const begins = event.type === 'status' && isWorking(event.status);
        if (begins && this.#mustRest?.()) void this.interrupt(this.#mustRest);
        if (event.type === 'status' && event.status === 'idle') void this.#shellLine?.bringBack(() => !this.#heldKeys);
      },
      timings,
      silentMs: () => this.#typist.silentMs,
    });
    this.#stopper = new Stopper({
      paneId,
      interruptKey: this.#cli.interruptKey,
      terminal,
      program: this.#program,
      typist: this.#typist,
      sink,
      timings,
      mustRest: () => this.#mustRest?.() === true,
      end: () => this.#end(),
    });
    this.#receipts = new Receipts({
      cli: this.#cli,
      terminal,
      program: this.#program,
      typist: this.#typist,
      timings,
    });
    this.#answerer = new Answerer({
      cli: this.#cli,
      terminal,
      program: this.#program,
      typist: this.#typist,
      timings,
      besideDraft: (type) => this.#answerBesideDraft(type),
      begins: () => (this.#mustRest = undefined),
    });
    this.#questions = new TerminalQuestions({
      write: (answer) => terminal.write(answer),
      screen: () => ({ text: this.#output.tail(SCREEN_WINDOW), rows: terminal.rows }),
    });
  }

  start(watcher: PaneWatcher | undefined): void {
    this.#watcher = watcher;
    this.#program.start(watcher);
  }

  get pid(): number | null {
    return this.#terminal.running ? this.#terminal.pid : null;
  }
  get ready(): Promise<void> {
    return this.#program.ready;
  }
  get pending(): PendingPrompt | null {
    return this.#program.pending;
  }
  get whyRefused(): string | null {
    return this.#refused && REFUSALS[this.#refused];
  }
  get whyNotSent(): string | undefined {
    if (this.#refused === 'draft') return say('draftInTheWay');
    return this.#refused === 'works' ? say('stillWorks') : undefined;
  }
  get droppedModes(): string {
    return this.#redraws ? '' : this.#output.droppedModes;
  }
  get scrollback(): string {
    return this.#redraws ? this.#options.screen!.picture() : this.#output.toString();
  }
  /** A CLI redraws only what changes, so the end of its output alone no longer draws its screen. */
  get #redraws(): boolean {
    return this.#output.hasDropped && this.#options.screen !== undefined;
  }
  get screenText(): string | null {
    return this.#options.screen?.text() ?? null;
  }
  async lastAnswer(): Promise<string> {
    return (await this.#watcher?.lastAnswer?.()) ?? '';
  }

  readonly onData = (chunk: string): void => {
    if (this.#closed) return;
    this.#output.append(chunk);
    const changesScreen = this.#options.screen?.write(chunk) ?? true;
    this.#shellLine?.printed(chunk);
    this.#questions.printed(chunk);
    const isNews = changesScreen || !this.#cli.hasKnownScreen;
    if (isNews) this.#typist.heard();
    this.#program.printed(chunk, isNews);
  };

  /** The sink of the watcher. */
  readonly onWatched = (event: WatchedEvent): void => {
    if (event.type === 'heard') {
      const isTyped = this.#turn.ours === undefined && !this.#program.isInterrupted;
      if (isTyped) this.#turn.unanswered = { text: event.text, takenAt: performance.now() };
      return this.#receipts.heard(event.text);
    }
    const isAnswer = event.type === 'tool_use' || (event.type === 'metrics' && event.metrics.requests > 0);
    if (isAnswer) this.#turn.unanswered = this.#turn.earlier = undefined;
    this.#program.watched(event);
  };

  /** Whether a prompt would come in the middle of a turn. One that has only just begun shows a moment later. */
  async #isInTurn(): Promise<boolean> {
    const program = this.#program;
    if (this.#cli.isPlain) return false;
    if (!program.isBusy || this.#turn.stopped) return program.isAtWork;
    const { unanswered } = this.#turn;
    if (unanswered && this.#receipts.has(unanswered.text) && !program.mayBeAnswered) return true;
    const isFree = () => program.drawsAsKnown && waitsForPrompt(program.rows());
    const sinceTaken = performance.now() - (unanswered?.takenAt ?? 0);
    await this.#typist.until(() => program.isAtWork || !isFree(), this.#options.timings.TURN_START_MS - sinceTaken);
    return program.isAtWork || !isFree();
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

  #refuse(why: keyof typeof REFUSALS): Delivery {
    this.#refused = why;
    return 'takenBack';
  }

  async #send(
    given: string,
    { mayInterrupt = true, mayBegin = () => true, background = '', byPerson = false }: SendOptions,
    isWithdrawn: () => boolean,
    /** The caller need not wait until the person's own text is back. */
    onTaken: () => void,
  ): Promise<Delivery> {
    const program = this.#program;
    const refusal = (): Delivery | undefined => {
      if (!this.#terminal.running || this.#closed) return this.#refuse('ended');
      if (isWithdrawn()) return this.#refuse('interrupted');
      if (!mayBegin()) return 'busy';
      // What may wait does so until the person has seen to the limit or the login.
      if (!program.holdsPrompts && (mayInterrupt || !program.pending)) return undefined;
      this.#refused = isView(program.pending) ? 'view' : 'asks';
      return 'asks';
    };
    const isHeldBack =
      (await this.#untilPersonPauses(refusal)) ??
      (await this.#endTurnFor(given, mayInterrupt, refusal)) ??
      (await this.#untilItListens(given, refusal));
    if (isHeldBack === 'asks' && byPerson && this.#cli.isPlain) return this.#answerAtOnce(given);
    if (isHeldBack) return isHeldBack;
    const prompt = (await this.#options.handOver?.(given)) ?? given;
    const type = async (returned?: string): Promise<Delivery> => {
      const whyNot = await this.#findInputLine(refusal);
      if (whyNot) return whyNot;
      if (returned === undefined && this.#isTextInTheWay) return this.#refuse('draft');
      const { stopped, forgotten } = this.#turn;
      // What the person had typed meanwhile may have begun and been stopped after that.
      const isForgotten = stopped && this.#cli.forgetsStoppedPrompt && !startsAnew(prompt);
      const known = [...(isForgotten ? [forgotten, this.#unanswered] : []), background].filter(Boolean).join('\n\n');
      const wish = { isWithdrawn, mayBegin, returned };
      const isTaken = await this.#submit(returned === undefined ? prompt : `\n\n${prompt}`, known, wish);
      if (isTaken && !isWithdrawn()) {
        this.#refused = null;
        onTaken();
      }
      if (!isTaken && !program.holdsPrompts) await this.#typist.clearInput();
      return isTaken && !isWithdrawn() ? 'taken' : (refusal() ?? this.#refuse('unheard'));
    };
    return this.#whileKeysWait(async (heldKeys) => {
      if (this.#shellLine) return (await this.#shellLine.makeRoom(type, heldKeys)) ?? this.#refuse('draft');
      const returned = await this.#returnedPrompt(prompt);
      return returned === undefined ? this.#typist.besideDraft(() => type()) : type(returned);
    });
  }

  /** The person has answered a shell's program before the window could know that it asks. */
  async #answerAtOnce(text: string): Promise<Delivery> {
    const isYesOrNo = this.#program.pending?.kind === 'confirm' && YES_OR_NO.test(text.trim());
    const isAnswer = isYesOrNo || !text.trim();
    return isAnswer && (await this.answer(null, text)) === 'taken' ? 'taken' : 'asks';
  }

  /** Also until its program has started. */
  async #untilPersonPauses(refusal: Refusal): Promise<Delivery | undefined> {
    const { timings } = this.#options;
    const [program, typist] = [this.#program, this.#typist];
    const isLoading = () => !program.isReady || program.isBlank;
    await typist.until(() => !isLoading() || refusal() !== undefined, timings.LOADING_MAX_MS);
    if (!refusal() && isLoading()) return this.#refuse('silent');
    const { isPlain } = this.#cli;
    // A shell takes a command at any time, but not in the middle of a word: its other half would be left behind, and run.
    const pause = isPlain ? timings.BEFORE_SEND.quiet : timings.TYPING_PAUSE_MS;
    const isTyping = () =>
      performance.now() - this.#lastKeyAt < pause ||
      (!isPlain && performance.now() - this.#lastEnterAt < timings.TURN_START_MS && !program.isAtWork);
    await typist.until(() => !isTyping() || refusal() !== undefined, timings.TYPING_MAX_WAIT_MS);
    await this.#stopper.stopping;
    if (isView(program.pending)) program.lookForPrompt(); // the person may have closed it just now
    return refusal();
  }

  get #unanswered(): string {
    const { earlier, unanswered } = this.#turn;
    return [earlier, unanswered?.text].filter(Boolean).join('\n\n');
  }

  /** A running turn is stopped, so that the new prompt is heard. */
  async #endTurnFor(prompt: string, mayInterrupt: boolean, refusal: Refusal): Promise<Delivery | undefined> {
    const { timings } = this.#options;
    const [program, typist] = [this.#program, this.#typist];
    if (!isEffortCommand(prompt)) this.#mustRest = undefined;
    if (!mayInterrupt && !this.#cli.isPlain && (program.isBusy || program.isAtWork)) return 'busy';
    if (!(await this.#isInTurn())) return undefined;
    if (!mayInterrupt) return 'busy';
    // In an editor of the person, the key would stop nothing, and the agent would be ended with his text.
    await typist.until(() => !program.isCovered, timings.AFTER_ECHO.atMost);
    if (program.isCovered) program.askToCloseView();
    // The key would cancel what it asks, as when the person answers several questions in a row. That is known a moment later.
    await typist.until(() => !program.question || refusal() !== undefined, timings.AFTER_ECHO.atMost);
    if (refusal()) return refusal();
    if (this.#cli.forgetsStoppedPrompt) {
      this.#turn.forgotten = this.#unanswered;
      this.#turn.earlier = this.#turn.unanswered = undefined;
    }
    const hasStopped = await this.#stopper.stop(this.#turn);
    await typist.silence(timings.AFTER_STEER);
    return refusal() ?? (hasStopped ? undefined : this.#refuse('works'));
  }

  async #untilItListens(prompt: string, refusal: Refusal): Promise<Delivery | undefined> {
    const { timings } = this.#options;
    const [program, typist] = [this.#program, this.#typist];
    const isQuiet = () => typist.silentMs >= timings.BEFORE_SEND.quiet;
    const isInSight = () => !program.drawsAsKnown || program.input !== null || program.question !== null;
    const takesKeys = () => isInSight() || typist.silentMs >= timings.WORK_SILENCE_MS;
    // A program in a shell may print without end, and reads what is typed as in any terminal. Only a shell that reads a
    // command takes several lines as they are.
    const takesAllAtOnce = this.#cli.isPlain && !needsPaste(prompt);
    const untilQuiet = () =>
      typist.until(() => refusal() !== undefined || (isQuiet() && takesKeys()), timings.BEFORE_SEND.atMost);
    if (!takesAllAtOnce) await untilQuiet();
    // What stands in its input line then is no text of the person, and the key that sets one aside would end it.
    const isStarting = () => refusal() === undefined && stillStarts(program.rows());
    if (isStarting()) {
      await typist.until(() => !isStarting(), timings.START_MAX_WAIT_MS);
      if (isStarting()) return this.#refuse('unheard');
      await untilQuiet();
    }
    // This silence is shorter than the one after which questions are looked for, and the prompt would answer them.
    if (!refusal() && (takesAllAtOnce || isQuiet() || program.question)) program.lookForPrompt();
    return refusal();
  }

  /** While it draws anew, the line is gone for a moment. */
  async #findInputLine(refusal: Refusal): Promise<Delivery | undefined> {
    const program = this.#program;
    const hasWay = () => !program.drawsAsKnown || program.input !== null;
    await this.#typist.until(hasWay, this.#options.timings.AFTER_ECHO.atMost);
    if (hasWay()) return undefined;
    program.askToCloseView();
    return refusal();
  }

  /** What the person types meanwhile comes after it. */
  async #whileKeysWait<T>(act: (heldKeys: string[]) => Promise<T>): Promise<T> {
    const held = (this.#heldKeys ??= []);
    try {
      return await act(held);
    } finally {
      this.#heldKeys = undefined;
      for (const keys of held.splice(0)) this.write(keys); // an act within this one may have written them
    }
  }

  /** It could not be set aside. Where the person has typed nothing, it is a suggestion of a kind that we don't know. */
  get #isTextInTheWay(): boolean {
    return this.#typist.typed !== undefined && this.#lastKeyAt > -Infinity;
  }

  /**
   * Claude puts a prompt whose turn was stopped early back into its input line. When a newer prompt has stopped it, it
   * stays, and they go together: Claude had it. When an interruption has, ours is cleared away, and the person's is theirs.
   */
  async #returnedPrompt(next: string): Promise<string | undefined> {
    const { ours, stopped } = this.#turn;
    if (!stopped || !this.#cli.restoresPrompt || this.#lastKeyAt > stopped.at) return undefined;
    const { typed } = this.#typist;
    // The screen may still have shown the prompt when its turn was stopped: no draft is there without a key of the person.
    if (!typed || (this.#lastKeyAt > -Infinity && typed.text === stopped.draft)) return undefined;
    if (ours !== undefined) {
      // The person's own may have come back earlier, and have stood there all the time. Some have no words to know them by.
      const isFolded = /\[(?:Pasted|Image)\b/.test(typed.text);
      const isOurs = isFolded ? typed.text !== stopped.draft : wordsOf(ours).startsWith(wordsOf(typed.text));
      if (!isOurs) return undefined;
    }
    if (!this.#program.isInterrupted && !startsAnew(next)) return typed.text;
    if (ours !== undefined) await this.#typist.clearInput();
    return undefined;
  }

  /** `isText`: it begins like a command, but is none. */
  async #submit(
    prompt: string,
    background: string,
    wish: { isWithdrawn: () => boolean; mayBegin: () => boolean; returned?: string | undefined },
    isText = this.#cli.hasKnownScreen && !background && seemsToStartAnew(prompt),
  ): Promise<boolean> {
    const [program, typist] = [this.#program, this.#typist];
    const { isWithdrawn, mayBegin, returned = '' } = wish;
    // Gemini CLI would overlook a blank.
    if (isText) this.#terminal.write('\\'); // before the paste: in a long one, Codex would overlook it
    const shellPastes = needsPaste(prompt) && this.#shellTakesPaste();
    const isSeen = await typist.enterText(prompt, { background, shellPastes });
    if (program.question) program.lookForPrompt(); // it has come during the paste
    if (!isSeen || !this.#terminal.running || program.holdsPrompts || isWithdrawn() || !mayBegin()) return false;
    const text = [background, prompt].filter(Boolean).join('\n\n');
    this.#turn = { ours: returned + text, unanswered: { text, takenAt: performance.now() } };
    this.#receipts.forget();
    if (!isEffortCommand(prompt)) {
      program.dropQuestion(); // the notice that stood there
      program.startTurn();
    }

    const isCommand = !isText && text.startsWith('/');
    const isNoCommand = () => isCommand && program.rejectsCommand(text);
    const isTaken = await program.whileTyping(async () => {
      const isOver = () => isWithdrawn() || isNoCommand();
      const hasLeft = await typist.pressEnter(() => program.isAtWork || this.#receipts.has(text), isOver);
      const isAnswered = () => !this.#turn.unanswered;
      const submission = { isCommand, isRefused: isOver, isAnswered };
      return hasLeft && (await this.#receipts.isTaken(text, submission)) && !isNoCommand();
    });
    // No file tells that it is done. A shell, and CLIs that we don't know so well, may have begun a program or a turn.
    const mayBeUnwritten = this.#cli.hasKnownScreen && !isEffortCommand(text);
    const isUnwritten = isCommand && (startsAnew(text) || (mayBeUnwritten && !this.#receipts.has(text)));
    if (isTaken && isUnwritten && this.#terminal.running && !program.isAtWork && !program.question)
      program.setStatus('idle');
    if (isTaken) return true;
    this.#turn.unanswered = undefined;
    if (isCommand && !isWithdrawn() && program.input) {
      await typist.clearInput();
      return this.#submit(prompt, background, wish, true);
    }
    if (!isWithdrawn() && this.#terminal.running && !program.isAtWork) program.setStatus('idle');
    program.lookForPrompt();
    return false;
  }

  /** It has this mode on while it reads a command. */
  #shellTakesPaste(): boolean {
    return this.#cli.isPlain && takesPaste(this.#output.tail(SCREEN_WINDOW));
  }

  /** Only while a password is asked for: at any other time the program would show what is typed. */
  async sendSecret(secret: string): Promise<boolean> {
    const program = this.#program;
    if (!this.#terminal.running || program.pending?.kind !== 'password') return false;
    // One that has gone is noticed only with the next silence, which a busy program never keeps.
    program.lookForPrompt();
    if (program.pending?.kind !== 'password') return false;
    this.#mustRest = undefined;
    program.dropQuestion();
    this.#terminal.write(`${secret}\r`);
    program.startTurn();
    return true;
  }

  answer(choice: number | null, text: string | null): Promise<AnswerResult> {
    return this.#answerer.answer(choice, text);
  }

  async #answerBesideDraft(type: () => Promise<AnswerResult>): Promise<AnswerResult> {
    const interrupts = this.#interrupts;
    const answer = async (): Promise<AnswerResult> => {
      if (this.#interrupts !== interrupts) return 'refused'; // stopped meanwhile, as with its mission
      return this.#isTextInTheWay ? 'inTheWay' : type();
    };
    return this.#whileKeysWait(() => this.#typist.besideDraft(answer));
  }

  write(data: string): void {
    if (!this.#terminal.running) return;
    // The terminal on screen also talks by itself: focus, cursor position. That answers nothing.
    if (!isTerminalReport(data)) {
      // No shell is there to go on with a program that this would suspend.
      if (data === SUSPEND && !this.#cli.isPlain) return;
      if (this.#heldKeys) return void this.#heldKeys.push(data);
      const isEnter = this.#program.handsIn(data);
      // Who looks at what it has done, stops it himself, or has only begun to type, sets it to no work.
      const { pending } = this.#program;
      const isAnswer = pending !== null && pending.kind !== 'text' && isTyped(data) && !CANCELLING_KEYS.includes(data);
      if (isEnter || isAnswer) this.#mustRest = undefined;
      const leavesNothing = isEnter && data.endsWith('\r');
      this.#lastKeyAt = leavesNothing ? -Infinity : performance.now();
      this.#shellLine?.pressed(data, leavesNothing);
      if (isEnter) {
        this.#turn = { earlier: this.#unanswered };
        this.#lastEnterAt = performance.now();
      }
      this.#program.pressed(data, isEnter);
    }
    // Gemini CLI leaves the cursor in its input line only as long as it believes that it has the keyboard.
    if (data === FOCUS_LOST && !this.#cli.isPlain) return;
    if (this.#questions.accepts(data)) this.#terminal.write(data);
  }

  async holdsText(): Promise<boolean> {
    return this.#terminal.running && this.#isTextInTheWay;
  }

  /** Also takes back the prompts that are on their way. */
  async interrupt(mustRest?: () => boolean): Promise<boolean> {
    if (!this.#terminal.running) return false;
    const [program, stopper] = [this.#program, this.#stopper];
    if (!this.#cli.isPlain) this.#mustRest = mustRest ?? this.#mustRest;
    this.#interrupts++;
    const earlierSends = this.#sends;
    const worked = program.isBusy || program.isAtWork;
    program.interrupted();
    this.#turn.earlier = this.#turn.unanswered = this.#turn.forgotten = undefined;
    if (program.mayBeAnswered) program.lookForPrompt(); // a key of the person may have changed nothing
    if (program.awaitsReset) {
      await (this.#sends = earlierSends.then(() => this.#stopWaiting()));
    } else {
      // In an idle agent, the key could clear what the person has typed, or close what he looks at.
      const asks = program.pending !== null && !isView(program.pending);
      if (this.#cli.isPlain || asks || program.isBusy || program.isAtWork) await stopper.stop(this.#turn);
      await earlierSends;
      if (program.isAtWork && !isView(program.pending)) await stopper.stop(this.#turn);
    }
    if (program.pending?.isLimit || program.awaitsReset || isView(program.pending)) program.lookForPrompt();
    if (worked && this.#mustRest?.()) await (this.#sends = this.#sends.then(() => this.#stopCommands()));
    if (stopper.goesOn) void this.#stopOnceClear(mustRest);
    else if (this.#terminal.running && !isView(program.pending))
      program.setStatus(program.delegates ? 'tool_use' : 'idle');
    return true;
  }

  /** Of an agent that would go on by itself once its usage limit is reset. Beside a text, the key would mean that text. */
  #stopWaiting(): Promise<void> {
    const stop = async (draft: string | undefined) => {
      if (!this.#typist.typed) await this.#stopper.stop(this.#turn, draft);
    };
    return this.#whileKeysWait(() => this.#typist.besideDraft(stop));
  }

  /** Else they would write on into the project, while the agent rests and the mission is over. What an idle one has left running may stay. */
  async #stopCommands(): Promise<void> {
    const { keepsCommands } = this.#cli;
    const [program, typist] = [this.#program, this.#typist];
    const goOn = () => program.input !== null && keepsCommands?.shown.test(this.screenText ?? '') === true;
    if (!keepsCommands || this.#options.isPersons) return; // it ends only all of them at once
    await typist.until(goOn, this.#options.timings.STOP_PRESS.atMost); // it may be drawn a moment after the turn's end
    if (!goOn()) return;
    const stop = async () => (await typist.enterText(keepsCommands.stop)) && typist.pressEnter(() => !goOn());
    await this.#whileKeysWait(() => typist.besideDraft(() => program.whileTyping(stop)));
  }

  /** Something of the person's was in the way, which the pane says until it has gone. */
  async #stopOnceClear(mustRest: (() => boolean) | undefined): Promise<void> {
    const program = this.#program;
    const interrupts = this.#interrupts;
    const isMeant = () =>
      this.#interrupts === interrupts && program.isInterrupted && this.#terminal.running && !this.#closed;
    const mayWork = () => mustRest?.() === false;
    await this.#stopper.untilClear(() => isMeant() && !mayWork());
    if (!isMeant()) return;
    if (mayWork()) return program.mayGoOn();
    if (this.#stopper.goesOn) {
      await this.interrupt(mustRest);
    } else {
      program.setStatus('idle');
      program.lookForPrompt();
    }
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
    this.#program.stop();
    this.#questions.stop();
  }

  /** The output stays readable until the pane is closed. */
  readonly onExit = (code: number): void => {
    const { paneId, release, sink } = this.#options;
    this.#stop();
    this.#program.dropQuestion();
    this.#exited.resolve();
    void release();
    sink({ type: 'exit', paneId, code });
    this.#program.setStatus(code === 0 ? 'done' : 'error');
  };

  /** Ends the program. */
  async close(): Promise<void> {
    this.#closed = true;
    this.#stop();
    this.#output.clear();
    if (this.#options.hasPrivateHome) await this.#end();
    else await this.#terminal.end(this.#cli.isPlain);
    await this.#options.release();
  }

  async #end(): Promise<void> {
    await this.#terminal.end(this.#cli.isPlain);
    if (!this.#terminal.running) return;
    await Promise.race([this.#exited.promise, sleep(KILL_GRACE_MS + 250, undefined, { ref: false })]);
  }
}
