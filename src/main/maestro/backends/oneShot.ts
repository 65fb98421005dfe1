/** Lets a CLI lead a mission whose processes take one prompt and end: each turn resumes the session of the last one. */
import { asUserMessage } from '../brief/brief.ts';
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
  ({ inputTokens, outputTokens, cacheRead, cacheWrite, model }: CliRequest, atMs: number): void => {
    if (atMs < sinceMs) return;
    emit({ input: inputTokens, output: outputTokens, cacheRead, cacheWrite, ...(model && { model }) });
  };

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
  #state: 'running' | 'parked' | 'settled' = 'running';
  /** No turn follows any more. */
  #isLast = false;
  #lastCode = 0;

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
    if (this.#state === 'parked') return this.#resumeWithQueue(say('resumingWithNew', { label }));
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
    return this.#state === 'parked';
  }

  heed(): void {
    const news = this.#state === 'parked' && !this.#isLast && this.#turnEnds?.news();
    if (news) this.#resume(news.prompt, news.notice);
  }

  endInput(): void {
    this.#isLast = true;
    if (this.#state === 'parked') this.#finish({ code: this.#lastCode });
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
    this.#lastCode = end.code;
    if (end.code !== 0 || this.#isLast) return this.#finish(end);
    if (this.#queue.length > 0) {
      this.#resumeWithQueue(say('resumingWithQueued', { label: this.#spec.label }));
    } else if (this.#turnEnds && this.#sessionId) {
      this.#followTurn(this.#turnEnds);
    } else {
      this.#finish(end);
    }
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
    this.#turnEnds?.userHasWritten();
    const isResumed = this.#resume(this.#queue.map(asUserMessage).join('\n\n'), notice);
    if (isResumed) this.#queue = [];
    return isResumed;
  }

  /** Ends the run when there is no session to resume. */
  #resume(text: string, notice: string): boolean {
    if (!this.#sessionId) {
      this.#finish({ code: this.#lastCode });
      return false;
    }
    this.#notice('info', notice);
    return this.#launch(this.#spec.resume(this.#sessionId, text));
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
