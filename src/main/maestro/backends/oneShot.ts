/** Lets a CLI lead a mission whose processes take one prompt and end: each turn resumes the session of the last one. */
import { asAppMessage, asUserMessage } from '../brief/brief.ts';
import type { MaestroExit, MaestroHandle, MaestroKeepAlive, MaestroUsage } from '../contract.ts';
import { RunOutput } from '../../cli/runOutput.ts';
import { CliProcess, type ProcessEnd, type Program } from '../../cli/cliProcess.ts';
import type { Launch } from '../../cli/headless/plan.ts';
import { type JsonObject, objectOf } from '../../common/jsonFields.ts';
import type { CliRequest } from '../../panes/sessionUsage.ts';
import { noticeLine, type NoticeLevel, usageLine } from '../render/notice.ts';
import { say } from '../texts.ts';
import { endRun } from './endRun.ts';
import { TurnEnds } from './turnEnds.ts';

/** How a maestro runs that is one process for each turn. The fields of `Launch` are those of the first one. */
export interface OneShotSpec extends Launch {
  /** The CLI's name in notices. */
  label: string;
  command: Program;
  cwd: string;
  env: NodeJS.ProcessEnv;
  sessionIdOf: (event: JsonObject) => string | null;
  /** Continues the session with a prompt. */
  resume: (sessionId: string, text: string) => Launch;
  onOutput: (text: string) => void;
  /** Asked after each turn. Without it, the first clean end is the end of the run. */
  keepAlive?: MaestroKeepAlive;
  /** Whether the service could not answer for the moment, which ended a process with this code. */
  isOverloaded?: (code: number, sessionId: string) => boolean | Promise<boolean>;
  /** Before each further try. */
  pausesMs?: readonly number[];
  /** Reads what each request of a process used, when the CLI doesn't print it. Null: the source of it was found. */
  usageTap?: (sessionId: string, sinceMs: number, emit: (usage: MaestroUsage | null) => void) => UsageTap;
}

export interface UsageTap {
  /** Tells all that is known so far. */
  flush(): void | Promise<void>;
  dispose(): void;
}

/** Hears of the requests in a session's file. That of a resumed session still holds those of earlier turns. */
export const tellRequests =
  (sinceMs: number, emit: (usage: MaestroUsage) => void) =>
  ({ inputTokens, outputTokens, cacheRead, cacheWrite, model, isFast }: CliRequest, atMs: number): void => {
    if (atMs < sinceMs) return;
    const tokens = { input: inputTokens, output: outputTokens, cacheRead, cacheWrite };
    emit({ ...tokens, ...(model && { model }), ...(isFast && { isFast }) });
  };

/** The CLI itself has asked for up to four minutes by then. */
const PAUSES_MS = [2, 5, 15, 30].map((minutes) => minutes * 60_000);

const GO_ON = asAppMessage(
  "The model's service was overloaded, which cut your last turn short. Look what it has done already, and go on from there.",
);
const TOLD_AGAIN = 'That turn was told this:';

const TOOL_ITEMS: readonly unknown[] = ['mcp_tool_call', 'command_execution', 'web_search', 'file_change'];

export const isToolEvent = ({ type, item }: JsonObject): boolean =>
  type === 'tool_use' ||
  type === 'tool_call' ||
  ((type === 'item.started' || type === 'item.completed') && TOOL_ITEMS.includes(objectOf(item)['type']));

export const startOneShot = (spec: OneShotSpec): MaestroHandle => new OneShotRun(spec);

class OneShotRun implements MaestroHandle {
  readonly done: Promise<MaestroExit>;
  readonly #settle: (exit: MaestroExit) => void;
  readonly #spec: OneShotSpec;
  readonly #output: RunOutput;
  readonly #turnEnds: TurnEnds | null;
  /** Messages that the running turn has not heard. */
  #queue: string[] = [];
  #sessionId: string | null = null;
  #state: 'running' | 'parked' | 'waiting' | 'settled' = 'running';
  /** No turn follows any more. */
  #isLast = false;
  /** What the turn was told that goes on, beside the brief. */
  #told: string[] = [];
  /** Turns in a row that the service has cut short. */
  #cuts = 0;
  #nextTry: NodeJS.Timeout | undefined;

  // Of the running process:
  #process: CliProcess | null = null;
  #launchedAt = 0;
  #hasUsedTools = false;
  #tap: UsageTap | null = null;

  constructor(spec: OneShotSpec) {
    const { promise, resolve } = Promise.withResolvers<MaestroExit>();
    this.done = promise;
    this.#settle = resolve;
    this.#spec = spec;
    this.#output = new RunOutput(spec.onOutput);
    this.#turnEnds = spec.keepAlive ? new TurnEnds(spec.keepAlive, spec.label) : null;
    this.#launch(spec);
  }

  send(text: string): boolean {
    if (this.#isLast || this.#state === 'settled') return false;
    const { label } = this.#spec;
    this.#queue.push(text);
    if (this.#state !== 'running') return this.#resumeWithQueue(say('resumingWithNew', { label }));
    this.#notice('info', say('queued', { label }));
    return true;
  }

  hasUnheard(): boolean {
    return this.#queue.length > 0;
  }

  takeUnheard(): string[] {
    return this.#queue.splice(0);
  }

  isResting(): boolean {
    return this.#state === 'parked' || this.#state === 'waiting';
  }

  heed(): void {
    const news = this.#state === 'parked' && !this.#isLast && this.#turnEnds?.news();
    if (news) this.#resume(news.prompt, news.notice);
  }

  endInput(): void {
    this.#isLast = true;
    clearTimeout(this.#nextTry);
    if (this.isResting()) this.#finish({ code: 0 });
  }

  stop(): void {
    this.endInput();
    this.#process?.stop();
  }

  #launch({ args, stdinText }: Launch): boolean {
    const { command: program, cwd, env } = this.#spec;
    this.#state = 'running';
    this.#launchedAt = Date.now();
    this.#hasUsedTools = false;
    try {
      this.#process = new CliProcess({
        program,
        args,
        cwd,
        env,
        input: stdinText === null ? null : { text: stdinText },
        output: this.#output,
        onEvent: (event) => this.#track(event),
        onEnd: (end) => void this.#processEnded(end),
      });
      return true;
    } catch (error) {
      this.#finish({ code: -1, error: error as Error }); // a prompt that is too long, for example
      return false;
    }
  }

  #track(event: JsonObject): void {
    if (isToolEvent(event)) this.#hasUsedTools = true;
    const { sessionIdOf, usageTap } = this.#spec;
    const sessionId = sessionIdOf(event);
    if (!sessionId) return;
    this.#sessionId = sessionId;
    if (!usageTap || this.#tap) return;
    try {
      this.#tap = usageTap(sessionId, this.#launchedAt, (usage) => this.#output.addLines(usageLine(usage)));
    } catch (error) {
      console.warn(`[maestro] the usage of ${this.#spec.label} can't be followed:`, error);
    }
  }

  async #processEnded(end: ProcessEnd): Promise<void> {
    const tap = this.#tap;
    this.#tap = null;
    try {
      await tap?.flush();
    } catch (error) {
      console.warn(`[maestro] the last usage of ${this.#spec.label} is unknown:`, error);
    }
    tap?.dispose();

    this.#process = null;
    if (!end.isKilled && !this.#isLast && (await this.#isCutShort(end.code))) return this.#waitForService(end);
    if (end.code !== 0 || this.#isLast) return this.#finish(end);
    [this.#told, this.#cuts] = [[], 0];
    if (this.#queue.length > 0) {
      this.#resumeWithQueue(say('resumingWithQueued', { label: this.#spec.label }));
    } else if (this.#turnEnds && this.#sessionId) {
      this.#followTurn(this.#turnEnds);
    } else {
      this.#finish(end);
    }
  }

  async #isCutShort(code: number): Promise<boolean> {
    if (code === 0 || !this.#sessionId || !this.#turnEnds) return false;
    return (await this.#spec.isOverloaded?.(code, this.#sessionId)) === true;
  }

  #waitForService(end: ProcessEnd): void {
    const { label, pausesMs = PAUSES_MS, keepAlive } = this.#spec;
    const pauseMs = pausesMs[this.#cuts++];
    if (pauseMs === undefined || this.#isLast) return this.#finish(end);
    this.#state = 'waiting';
    this.#notice('warn', say('overloaded', { label, minutes: Math.ceil(pauseMs / 60_000) }));
    keepAlive?.rests();
    this.#nextTry = setTimeout(() => {
      keepAlive?.goesOn();
      this.#resumeWithQueue(say('continuing', { label }));
    }, pauseMs).unref();
  }

  #followTurn(turnEnds: TurnEnds): void {
    const { prompt, level, notice } = turnEnds.next(this.#hasUsedTools);
    if (prompt) this.#resume(prompt, notice);
    else this.#park(level, notice);
  }

  #park(level: NoticeLevel, notice: string): void {
    this.#state = 'parked';
    this.#notice(level, notice);
  }

  #resumeWithQueue(notice: string): boolean {
    if (this.#queue.length > 0) {
      this.#turnEnds?.userHasWritten();
      this.#cuts = Math.min(this.#cuts, 1); // the person is there, and may try as often as they like
    }
    const isResumed = this.#resume(this.#queue.map(asUserMessage).join('\n\n'), notice);
    if (isResumed) this.#queue = [];
    return isResumed;
  }

  /** Ends the run when there is no session to resume. */
  #resume(text: string, notice: string): boolean {
    if (!this.#sessionId) {
      this.#finish({ code: 0 });
      return false;
    }
    clearTimeout(this.#nextTry);
    this.#notice('info', notice);
    const before = this.#told.length > 0 ? [GO_ON, TOLD_AGAIN, ...this.#told] : [GO_ON];
    const prompt = [...(this.#cuts > 0 ? before : []), text].join('\n\n').trim();
    if (text) this.#told.push(text);
    return this.#launch(this.#spec.resume(this.#sessionId, prompt));
  }

  #notice(level: NoticeLevel, text: string): void {
    this.#output.addLines(noticeLine(level, text));
  }

  #finish(end: ProcessEnd): void {
    this.#state = 'settled';
    if (this.#queue.length > 0) {
      this.#notice('warn', say('notDelivered', { label: this.#spec.label }));
    }
    this.#settle(endRun(end, this.#output));
  }
}
