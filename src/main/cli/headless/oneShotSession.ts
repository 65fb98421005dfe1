import { releaseConfigDir } from '../homes/privateHome.ts';
import { type OneShotPlan, withoutNul } from './plan.ts';
import { type SessionOptions, SessionProcess, whyNotStarted } from './process.ts';
import { rateLimitFrom } from './rateLimit.ts';
import {
  CANCELED,
  failed,
  NOT_RUNNING,
  OpenTurn,
  type Session,
  type TurnEnd,
  type TurnInput,
  USAGE_ERROR,
} from './turn.ts';

/** How long a process may run on after its turn. */
const LINGER_MS = 3000;

/** The vendor no longer has the conversation. */
const STALE_SESSION =
  /no rollout found for thread|no previous sessions|(?:session|thread).{0,40}(?:not found|no such|does not exist|unknown|expired|invalid)|(?:not found|no such|unknown|invalid).{0,40}(?:session|thread)/i;

/** A process for each turn; the vendor keeps the conversation between them. */
export class OneShotSession implements Session {
  readonly closed: Promise<void>;
  isAlive = true;
  readonly #options: SessionOptions<OneShotPlan>;
  readonly #stopped = Promise.withResolvers<void>();
  /** All that the vendor has been left with, to be deleted at the end. */
  readonly #sessionIds = new Set<string>();
  #sessionId: string | null = null;
  #process: SessionProcess | undefined;
  #turn: OpenTurn | undefined;

  constructor(options: SessionOptions<OneShotPlan>) {
    const { plan } = options;
    this.#options = options;
    this.closed = this.#stopped.promise.then(async () => {
      await this.#process?.ended;
      await Promise.all([
        releaseConfigDir(plan.configDir),
        ...[...this.#sessionIds].map(async (id) => plan.forget?.(id)),
      ]);
    });
  }

  get clock() {
    return this.#turn?.clock;
  }

  async run(input: TurnInput): Promise<TurnEnd> {
    if (input.signal.aborted) return CANCELED;
    if (!this.isAlive) return NOT_RUNNING;
    const turn = new OpenTurn(input, (why) => {
      if (why === 'silent') this.#sessionId = null;
      this.#process?.stop();
    });
    this.#turn = turn;
    this.#attempt(turn, input).catch((error: Error) => turn.settle(failed(error.message)));
    return turn.ended;
  }

  stop(): void {
    this.isAlive = false;
    this.#turn?.settle(CANCELED);
    this.#process?.stop();
    this.#stopped.resolve();
  }

  async #attempt(turn: OpenTurn, input: TurnInput): Promise<void> {
    await this.#process?.ended; // the last one may still be saving the conversation
    const { plan } = this.#options;
    const resumed = this.#sessionId;
    const text = await input.text(resumed === null);
    if (!turn.isOpen) return;
    const { args, stdinText } = plan.turn(resumed, withoutNul(text), input.imagePaths);
    const process = new SessionProcess(this.#options, {
      args,
      input: stdinText === null ? null : { text: stdinText },
      turn: () => turn,
      onEvent: (event) => {
        const id = plan.sessionIdOf(event);
        if (id) this.#sessionIds.add(id);
        if (id && turn.isOpen && !plan.forgets) this.#sessionId = id;
      },
    });
    this.#process = process;

    const end = await Promise.race([process.ended, turn.ended.then(() => null)]);
    if (!end) {
      const linger = setTimeout(() => process.stop(), LINGER_MS).unref();
      return process.ended.then(() => clearTimeout(linger));
    }
    if (!turn.isOpen) return;
    if (end.error) return turn.settle(failed(whyNotStarted(plan.label, end.error)));
    const { detail } = turn;
    const isLost = resumed !== null && !turn.hasSpoken && end.code !== 0 && !USAGE_ERROR.test(detail);
    const isStale = isLost && !turn.hasBegun && STALE_SESSION.test(detail);
    if (isStale || (isLost && !rateLimitFrom(detail).limited)) this.#sessionId = null;
    if (!isStale) return turn.exited(`${plan.label} exited before answering (code ${end.code})`);
    turn.forgetNoise();
    return this.#attempt(turn, input);
  }
}
