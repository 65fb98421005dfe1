import type { Broadcast, PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { RowDomain, StateDomain } from './domains.ts';
import type { SaveQueue } from './saveQueue.ts';

/** The one live snapshot. Change it, push the change and mark it for saving, in this order and without a wait between. */
export class Store {
  readonly snapshot: AppSnapshot;
  readonly #broadcast: Broadcast;
  readonly #saves: SaveQueue;

  constructor(snapshot: AppSnapshot, broadcast: Broadcast, saves: SaveQueue) {
    this.snapshot = snapshot;
    this.#broadcast = broadcast;
    this.#saves = saves;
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
  }

  /** Has one row written instead of the whole list. A row that is gone from the list is deleted. */
  persistRow(domain: RowDomain, id: string): void {
    this.#saves.markRow(domain, id);
  }
}
