import type { AdapterId } from '@halvek/shared/domain/adapter';
import { canceled, ImageError } from './imageError.ts';

interface Waiter {
  adapter: AdapterId;
  grant: () => void;
  leave: (why: ImageError) => void;
}

/** Lets a few jobs run at a time, in the order in which they came, and of Grok only one. */
export class Slots {
  readonly #max: number;
  readonly #patienceMs: number;
  readonly #running: AdapterId[] = [];
  #waiters: Waiter[] = [];

  constructor(max: number, patienceMs: number) {
    this.#max = max;
    this.#patienceMs = patienceMs;
  }

  async acquire(adapter: AdapterId, signal?: AbortSignal): Promise<void> {
    if (signal?.aborted) throw canceled();
    if (this.#isFreeFor(adapter)) return void this.#running.push(adapter);

    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const waiter: Waiter = { adapter, grant: resolve, leave: reject };
    this.#waiters.push(waiter);
    const cancel = () => waiter.leave(canceled());
    const busy = new ImageError('image/busy', 'too many image jobs are running; try again shortly');
    const timer = setTimeout(() => waiter.leave(busy), this.#patienceMs);
    signal?.addEventListener('abort', cancel);
    try {
      await promise;
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      this.#forget(waiter);
    }
  }

  release(adapter: AdapterId): void {
    this.#running.splice(this.#running.indexOf(adapter), 1);
    const next = this.#waiters.find((waiter) => this.#isFreeFor(waiter.adapter));
    if (!next) return;
    this.#forget(next);
    this.#running.push(next.adapter);
    next.grant();
  }

  /** Nobody who waits gets a slot any more. */
  close(): void {
    for (const waiter of this.#waiters) waiter.leave(canceled('the app is closing'));
    this.#waiters = [];
  }

  #isFreeFor(adapter: AdapterId): boolean {
    return this.#running.length < this.#max && !(adapter === 'grok' && this.#running.includes('grok'));
  }

  #forget(waiter: Waiter): void {
    this.#waiters = this.#waiters.filter((other) => other !== waiter);
  }
}
