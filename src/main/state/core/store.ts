import type { Broadcast, PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { ALL_STATE_DOMAINS, type RowDomain, type StateDomain } from './domains.ts';
import type { SaveQueue } from './saveQueue.ts';

/** Hears what is marked for saving. Without an id: the whole list. */
export type OnMark = (domain: StateDomain, id?: string) => void;

/**
 * The one live snapshot. Change it, push the change and mark it for saving, in this order and without a wait between.
 * The window gets only those cards and columns that were marked.
 */
export class Store {
  readonly snapshot: AppSnapshot;
  readonly #broadcast: Broadcast;
  readonly #saves: SaveQueue;
  readonly #onMark: OnMark;

  constructor(snapshot: AppSnapshot, broadcast: Broadcast, saves: SaveQueue, onMark: OnMark = () => {}) {
    this.snapshot = snapshot;
    this.#broadcast = broadcast;
    this.#saves = saves;
    this.#onMark = onMark;
  }

  /** Sends the whole present values of these keys, by reference. */
  patch(...keys: (keyof AppSnapshot)[]): void {
    this.#broadcast('state:patch', Object.fromEntries(keys.map((key) => [key, this.snapshot[key]])));
  }

  push<C extends PushChannel>(channel: C, payload: Pushes[C]): void {
    this.#broadcast(channel, payload);
  }

  persist(...domains: StateDomain[]): void {
    this.#saves.mark(...domains);
    for (const domain of domains.length > 0 ? domains : ALL_STATE_DOMAINS) this.#onMark(domain);
  }

  /** Has one row written instead of the whole list. A row that is gone from the list is deleted. */
  persistRow(domain: RowDomain, id: string): void {
    this.#saves.markRow(domain, id);
    this.#onMark(domain, id);
  }
}
