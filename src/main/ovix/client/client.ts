/** The port over the real service. An ask is served from the cache, by the frame of an equal ask, or by its own. */
import { definedOnly } from '@halvek/shared/values';
import { restoreOvixChoiceLabels } from '../labels.ts';
import { AskPipeline, decideFrame, type PipelineOptions, type PreparedAsk, safeStr } from '../pipeline.ts';
import type { OvixAsk, OvixAskOutcome, OvixPort, OvixTiming } from '../port.ts';
import { OVIX_LIMITS, type OvixServerFrame, sanitizeOvixCode } from '../protocol.ts';
import { PendingAsks, type PendingFrame } from './asks.ts';
import { AnswerCache, type CacheOptions } from './cache.ts';
import { type ConnectionOptions, OvixConnection } from './connection.ts';

export interface OvixClientDeps extends ConnectionOptions, PipelineOptions {
  cache?: CacheOptions;
}

export class OvixClient implements OvixPort {
  readonly #credentials: OvixClientDeps['credentials'];
  readonly #pipeline: AskPipeline;
  readonly #cache: AnswerCache;
  readonly #connection: OvixConnection;
  readonly #pending = new PendingAsks((text) => this.#connection.send(text));
  #lastId = 0;

  constructor(deps: OvixClientDeps) {
    this.#pipeline = new AskPipeline(deps);
    this.#cache = new AnswerCache(deps.cache);
    this.#credentials = () => {
      try {
        return deps.credentials();
      } catch (error) {
        this.#pipeline.log(`[ovix] the credentials cannot be read: ${safeStr(error)}`);
        return null;
      }
    };
    this.#connection = new OvixConnection(
      { ...deps, credentials: this.#credentials },
      {
        frame: (frame, arrivedAt) => this.#onFrame(frame, performance.now() - arrivedAt),
        malformedAnswer: (id) => this.#pending.settle(id, { reason: 'malformed_answer' }),
        lost: () => {
          this.#pipeline.stats.disconnects++;
          this.#pending.failAll();
        },
      },
    );
  }

  start(): void {
    this.#connection.start();
  }

  async stop(): Promise<void> {
    this.#connection.stop();
    this.#pending.failAll();
    this.#cache.clear();
  }

  isReady(): boolean {
    return this.#connection.isReady();
  }

  refusedInsecureOrigin(): boolean {
    return this.#connection.refusedInsecureOrigin();
  }

  inFlight(): number {
    return this.#pending.size;
  }

  stats() {
    return structuredClone(this.#pipeline.stats);
  }

  async ask(ask: OvixAsk) {
    return (await this.askDetailed(ask)).decision;
  }

  async askDetailed(ask: OvixAsk): Promise<OvixAskOutcome> {
    const startedAt = performance.now();
    const steps: Partial<OvixTiming> = {};
    const outcome = await this.#pipeline.run(ask, () => this.#serve(ask, steps));
    const totalMs = performance.now() - startedAt;
    const { upstreamMs, cached } = outcome.decision ?? {};
    const overheadMs = upstreamMs === undefined || cached ? undefined : Math.max(0, totalMs - upstreamMs);
    return { ...outcome, timing: { ...steps, ...definedOnly({ upstreamMs, overheadMs }), totalMs } };
  }

  /** Nothing waits before the frame is sent, so what was tested still holds then. */
  async #serve(ask: OvixAsk, timing: Partial<OvixTiming>): Promise<OvixAskOutcome> {
    const pipeline = this.#pipeline;
    const refuse = (why: string) => {
      pipeline.log(`[ovix] ask refused locally: ${why}`);
      return pipeline.fallback(ask, 'invalid_ask');
    };
    if (!this.#connection.isStarted()) return pipeline.fallback(ask, 'disabled');
    const credentials = this.#credentials();
    if (!credentials) return pipeline.fallback(ask, 'no_credentials');
    const limits = this.#connection.limits();
    const prepared = pipeline.prepare(ask, limits, [credentials.key, credentials.deviceId]);
    const { problems } = prepared;
    if (problems.length > 0) return refuse(problems.map(({ problem, detail }) => `${problem} (${detail})`).join('; '));

    const key = this.#cache.keyOf(prepared);
    const known = key && this.#cache.read(key);
    if (known) {
      pipeline.stats.cacheHits++;
      return pipeline.decide(prepared, known, true);
    }
    const shared = key && this.#pending.find(key);
    if (shared) {
      pipeline.stats.dedupeHits++;
      return this.#finish(prepared, shared, timing);
    }

    if (!this.isReady()) return pipeline.fallback(ask, 'not_connected');
    if (this.#pending.size >= limits.maxInFlight) return pipeline.fallback(ask, 'busy');
    if (ask.signal?.aborted) return pipeline.fallback(ask, 'canceled');
    const id = `d${++this.#lastId}`;
    const writingAt = performance.now();
    const text = decideFrame(id, prepared);
    if (!text) return refuse(`frame over ${OVIX_LIMITS.maxFrameBytes} bytes`);
    timing.serializationMs = performance.now() - writingAt;
    return this.#finish(prepared, this.#pending.send(id, key, text, prepared.budgetMs), timing);
  }

  async #finish(prepared: PreparedAsk, frame: PendingFrame, timing: Partial<OvixTiming>): Promise<OvixAskOutcome> {
    const { ask, budgetMs, labelMap } = prepared;
    const isOwnFrame = frame.waiters === 0;
    const waitingAt = performance.now();
    const outcome = await this.#pending.awaitOwn(frame, budgetMs, ask.signal);
    const responseParseMs = isOwnFrame ? outcome.responseParseMs : undefined;
    const transportMs = performance.now() - waitingAt;
    Object.assign(timing, prepared.timing, definedOnly({ transportMs, responseParseMs }));
    if ('reason' in outcome) return this.#pipeline.fallback(ask, outcome.reason, outcome.code);
    const payload = { ...outcome.payload, answers: restoreOvixChoiceLabels(outcome.payload.answers, labelMap) };
    if (frame.key) this.#cache.write(frame.key, payload);
    return this.#pipeline.decide(prepared, payload);
  }

  #onFrame(frame: OvixServerFrame, responseParseMs: number) {
    const { stats } = this.#pipeline;
    if (frame.t === 'ready') stats.connects++;
    if (frame.t === 'answer' && !this.#pending.settle(frame.id, { payload: frame, responseParseMs })) {
      stats.lateAnswers++;
    }
    if (frame.t === 'error') {
      const code = sanitizeOvixCode(frame.code);
      this.#pipeline.countError(code);
      if (frame.id === undefined) this.#pipeline.log(`[ovix] socket error frame: ${code}`);
      else this.#pending.settle(frame.id, { reason: 'error_frame', code, responseParseMs });
    }
  }
}
