/** Runs on one account take turns in its one browser; those on different accounts go side by side, three at most. */
import { BOT_TEACH_ERROR_CODES } from '@halvek/shared/domain/teach/recording';
import { BOT_TEACH_MAX_PARALLEL_RUNS } from '@halvek/shared/domain/teach/skill';
import { atMost } from '../../common/atMost.ts';
import { unlessAborted } from '../../common/unlessAborted.ts';
import { BotError } from '../../state/core/errors.ts';
import { invalid } from '../errors.ts';
import { Replay, type TeachRunRequest, type TeachWebPort } from './replay.ts';
import { HandBack, resultOf, type TeachRunResult } from './result.ts';

const SLOT_WAIT_MS = 60_000;

const checkParams = ({ file, params }: TeachRunRequest): void => {
  const declared = file.params.map(({ name }) => name);
  const unknown = Object.keys(params).filter((name) => !declared.includes(name));
  if (unknown.length > 0)
    throw invalid(`unknown parameter(s): ${unknown.join(', ')} — this skill takes: ${declared.join(', ') || '(none)'}`);
  const missing = file.params.filter(({ name, required }) => required && !Object.hasOwn(params, name));
  if (missing.length > 0) throw invalid(`missing required parameter(s): ${missing.map(({ name }) => name).join(', ')}`);
};

class Slots {
  #free = BOT_TEACH_MAX_PARALLEL_RUNS;
  /** In the order of their coming. */
  readonly #waiting = new Set<() => void>();

  async take(signal: AbortSignal): Promise<boolean> {
    if (signal.aborted) return false;
    if (this.#free > 0) {
      this.#free--;
      return true;
    }
    const { promise: freed, resolve } = Promise.withResolvers<void>();
    const take = () => {
      this.#waiting.delete(take);
      resolve();
    };
    this.#waiting.add(take);
    await atMost(SLOT_WAIT_MS, unlessAborted(freed, signal));
    return !this.#waiting.delete(take);
  }

  release(): void {
    const [next] = this.#waiting;
    if (next) next();
    else this.#free++;
  }
}

export class TeachExecutor {
  readonly #port: TeachWebPort;
  readonly #slots = new Slots();
  /** By account: settles when all runs that are queued there have ended. */
  readonly #tails = new Map<string, Promise<unknown>>();
  /** The accounts whose last run has sent nothing. Their page may keep that itself, such as the lines of an order. */
  readonly #unsent = new Set<string>();

  constructor(port: TeachWebPort) {
    this.#port = port;
  }

  /** Refuses only wrong parameters, and when no slot becomes free. Whatever a step meets is told by the result. */
  async run(request: TeachRunRequest): Promise<TeachRunResult> {
    checkParams(request);
    const { accountId } = request.file;
    const ahead = this.#tails.get(accountId) ?? Promise.resolve();
    const run = unlessAborted(ahead, request.signal).then(() => this.#inSlot(request));
    // A run that gives up waiting must not let those behind it overtake the one ahead.
    const tail: Promise<unknown> = Promise.allSettled([ahead, run]).then(
      () => this.#tails.get(accountId) === tail && this.#tails.delete(accountId),
    );
    this.#tails.set(accountId, tail);
    return run;
  }

  async #inSlot(request: TeachRunRequest): Promise<TeachRunResult> {
    if (!(await this.#slots.take(request.signal))) {
      if (request.signal.aborted) return resultOf(request.file, 0, new HandBack('aborted'));
      const message = `${BOT_TEACH_MAX_PARALLEL_RUNS} skills are already running; try again in a minute.`;
      throw new BotError(BOT_TEACH_ERROR_CODES.BUSY, message);
    }
    try {
      const { accountId, steps } = request.file;
      const replay = new Replay(this.#port, { ...request, anew: !this.#unsent.has(accountId) });
      this.#unsent[steps.some((step) => step.request) ? 'delete' : 'add'](accountId);
      return await replay.run();
    } finally {
      this.#slots.release();
    }
  }
}
