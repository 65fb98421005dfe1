/** A port that answers from a script. To its callers it is like the client, but has no cache and is never busy. */
import { AskPipeline, decideFrame, type PipelineOptions, type PreparedAsk } from '../pipeline.ts';
import type { OvixAsk, OvixAskOutcome, OvixPort } from '../port.ts';
import { OVIX_ERROR_CODES, OVIX_LIMITS, OvixAnswers } from '../protocol.ts';
import { type FakeOvixScript, type FakeOvixTurn, patternOf } from './script.ts';

/** The signal ends it early. */
const sleep = (ms: number, signal: AbortSignal | undefined) =>
  new Promise<void>((resolve) => {
    if (ms <= 0) return resolve();
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms).unref();
    signal?.addEventListener('abort', end);
  });

export class FakeOvixRuntime implements OvixPort {
  readonly #script: FakeOvixScript;
  readonly #pipeline: AskPipeline;
  readonly #usedTurns = new Set<number>();
  readonly #asks: OvixAsk[] = [];
  #running = false;

  constructor(script: FakeOvixScript, options: PipelineOptions = {}) {
    this.#script = script;
    this.#pipeline = new AskPipeline(options);
  }

  start(): void {
    this.#running = true;
  }

  async stop(): Promise<void> {
    this.#running = false;
  }

  isReady(): boolean {
    return this.#running;
  }

  stats() {
    return structuredClone(this.#pipeline.stats);
  }

  /** All that it has received, also those that it refused. */
  asks(): OvixAsk[] {
    return [...this.#asks];
  }

  async ask(ask: OvixAsk) {
    return (await this.askDetailed(ask)).decision;
  }

  askDetailed(ask: OvixAsk): Promise<OvixAskOutcome> {
    this.#asks.push(ask);
    return this.#pipeline.run(ask, () => this.#serve(ask));
  }

  async #serve(ask: OvixAsk): Promise<OvixAskOutcome> {
    const pipeline = this.#pipeline;
    const refuse = (why: string) => {
      pipeline.log(`[ovix:fake] ask refused: ${why}`);
      return pipeline.fallback(ask, 'invalid_ask');
    };
    if (!this.#running) return pipeline.fallback(ask, 'disabled');
    const prepared = pipeline.prepare(ask, OVIX_LIMITS);
    const { problems, budgetMs } = prepared;
    if (problems.length > 0) return refuse(problems.map(({ problem }) => problem).join('; '));
    if (!decideFrame('d0', prepared)) return refuse(`frame over ${OVIX_LIMITS.maxFrameBytes} bytes`);
    if (ask.signal?.aborted) return pipeline.fallback(ask, 'canceled');

    const turn = this.#pick(prepared);
    if (!turn) {
      pipeline.log('[ovix:fake] no scripted turn for this ask');
      return pipeline.fallback(ask, 'error_frame', 'NO_SCRIPTED_TURN');
    }
    const delayMs = turn.outcome === 'timeout' ? Infinity : (this.#script.delayMs ?? 0);
    await sleep(Math.min(delayMs, budgetMs), ask.signal);
    if (ask.signal?.aborted) return pipeline.fallback(ask, 'canceled');
    if (delayMs > budgetMs) return pipeline.fallback(ask, 'timeout');

    const { outcome, code = OVIX_ERROR_CODES.unavailable, answers = {}, model = 'ovix-fake-1', upstreamMs } = turn;
    if (outcome === 'unavailable') {
      pipeline.countError(code);
      return pipeline.fallback(ask, 'error_frame', code);
    }
    if (outcome === 'malformed' || !OvixAnswers.safeParse(answers).success) {
      return pipeline.fallback(ask, 'malformed_answer');
    }
    const usage = turn.usage ?? { input_tokens: 0, output_tokens: 0 };
    return pipeline.decide(prepared, { model, answers, usage, upstreamMs });
  }

  #pick({ state, questions }: PreparedAsk): FakeOvixTurn | undefined {
    const text = typeof state === 'string' ? state : JSON.stringify(state);
    for (const [place, turn] of this.#script.turns.entries()) {
      if (!turn || (this.#usedTurns.has(place) && !turn.repeat) || !patternOf(turn).test(text)) continue;
      if (turn.whenQuestions?.some((name) => !Object.hasOwn(questions, name))) continue;
      this.#usedTurns.add(place);
      return turn;
    }
    return this.#script.fallback;
  }
}
