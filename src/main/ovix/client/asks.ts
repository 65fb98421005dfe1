/** The frames that wait for their answers, and the callers that wait for each. It knows no socket. */
import type { AnswerPayload } from '../pipeline.ts';
import type { OvixFallbackReason } from '../port.ts';
import type { OvixClientFrame } from '../protocol.ts';

type WireOutcome = ({ payload: AnswerPayload } | { reason: OvixFallbackReason; code?: string }) & {
  responseParseMs?: number;
};

export interface PendingFrame {
  id: string;
  /** Equal asks have the same one, and share the frame. */
  key: string | null;
  outcome: PromiseWithResolvers<WireOutcome>;
  timer: NodeJS.Timeout;
  waiters: number;
}

export class PendingAsks {
  readonly #frames = new Map<string, PendingFrame>();
  readonly #send: (text: string) => void;

  constructor(send: (text: string) => void) {
    this.#send = send;
  }

  get size(): number {
    return this.#frames.size;
  }

  find(key: string): PendingFrame | undefined {
    return this.#frames.values().find((frame) => frame.key === key);
  }

  /** The frame keeps the time of the ask that sends it, also for those that join it. */
  send(id: string, key: string | null, text: string, budgetMs: number): PendingFrame {
    const timer = setTimeout(() => this.#cancel(id, 'timeout'), budgetMs).unref();
    const frame = { id, key, timer, outcome: Promise.withResolvers<WireOutcome>(), waiters: 0 };
    this.#frames.set(id, frame);
    this.#send(text);
    return frame;
  }

  /** A caller gives up alone. When the last one has, the service is told. */
  async awaitOwn(frame: PendingFrame, budgetMs: number, signal: AbortSignal | undefined): Promise<WireOutcome> {
    const givenUp = Promise.withResolvers<WireOutcome>();
    const timer = setTimeout(() => givenUp.resolve({ reason: 'timeout' }), budgetMs).unref();
    const onAbort = () => givenUp.resolve({ reason: 'canceled' });
    if (signal?.aborted) onAbort();
    signal?.addEventListener('abort', onAbort);
    frame.waiters++;
    const outcome = await Promise.race([frame.outcome.promise, givenUp.promise]);
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
    if (--frame.waiters === 0) this.#cancel(frame.id, 'canceled');
    return outcome;
  }

  /** false: nobody waits for this id any more. */
  settle(id: string, outcome: WireOutcome): boolean {
    const frame = this.#frames.get(id);
    if (!frame) return false;
    this.#frames.delete(id);
    clearTimeout(frame.timer);
    frame.outcome.resolve(outcome);
    return true;
  }

  failAll(): void {
    for (const id of this.#frames.keys()) this.settle(id, { reason: 'disconnected' });
  }

  #cancel(id: string, reason: OvixFallbackReason) {
    if (this.settle(id, { reason })) this.#send(JSON.stringify({ t: 'cancel', id } satisfies OvixClientFrame));
  }
}
