import { releaseConfigDir } from '../homes/privateHome.ts';
import { userMessage } from './claude.ts';
import { type StreamPlan, withoutNul } from './plan.ts';
import { type SessionOptions, SessionProcess, whyNotStarted } from './process.ts';
import { CANCELED, failed, NOT_RUNNING, OpenTurn, type Session, type TurnEnd, type TurnInput } from './turn.ts';

/** The conversation lives in one process, and is lost with it: when a turn is canceled or goes silent too. */
export class StreamSession implements Session {
  readonly closed: Promise<void>;
  isAlive = true;
  readonly #options: SessionOptions<StreamPlan>;
  readonly #ended = Promise.withResolvers<void>();
  /** Starts with the first turn, so that this hears why it fails at once. */
  #process: SessionProcess | undefined;
  #turn: OpenTurn | undefined;

  constructor(options: SessionOptions<StreamPlan>) {
    this.#options = options;
    this.closed = this.#ended.promise.then(() => releaseConfigDir(options.plan.configDir));
  }

  get clock() {
    return this.#turn?.clock;
  }

  async run(input: TurnInput): Promise<TurnEnd> {
    if (input.signal.aborted) return CANCELED;
    if (!this.isAlive) return NOT_RUNNING;
    const turn = new OpenTurn(input, () => this.stop());
    this.#turn = turn;
    this.#tell(turn, input).catch((error: Error) => turn.settle(failed(error.message)));
    return turn.ended;
  }

  stop(): void {
    this.isAlive = false;
    this.#turn?.settle(CANCELED);
    if (this.#process) this.#process.stop();
    else this.#ended.resolve();
  }

  async #tell(turn: OpenTurn, input: TurnInput): Promise<void> {
    const text = await input.text(!this.#process);
    if (turn.isOpen) (this.#process ??= this.#start()).write(userMessage(withoutNul(text), input.blocks));
  }

  #start(): SessionProcess {
    const { args, label } = this.#options.plan;
    const process = new SessionProcess(this.#options, { args, input: 'open', turn: () => this.#turn });
    void process.ended.then(({ code, error }) => {
      this.isAlive = false;
      if (error) this.#turn?.settle(failed(whyNotStarted(label, error)));
      else this.#turn?.exited(`The bot session exited unexpectedly (code ${code})`);
      this.#ended.resolve();
    });
    return process;
  }
}
