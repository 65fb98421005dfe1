import type { Broadcast, PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { RowDomain, StateDomain, ToldList } from './domains.ts';
import type { SaveQueue } from './saveQueue.ts';

/** Hears what is marked for saving. Without an id: the whole list. */
export type OnMark = (domain: StateDomain, id?: string) => void;

export type RowIds = readonly string[] | ReadonlySet<string>;

type Saved<D> = 'all' | (D extends RowDomain ? RowIds : readonly []);

export interface Change<Shown extends keyof AppSnapshot = never> {
  /** Keys of the snapshot, whose whole present values are sent by reference; or single records, by their channel. */
  show: Shown[] | Partial<Pushes>;
  /**
   * Whole lists, or the rows with these ids: nothing else is written. A row that is gone from its list is deleted. A told
   * list that is shown must be named, be it with `[]`.
   */
  save: { [D in StateDomain]?: Saved<D> } & { [D in Shown & ToldList]: Saved<D> };
}

/** The pushes that tell of a change to the snapshot, which has to be saved, too. */
type ChangeChannel = 'state:patch' | 'mission:update' | 'task:update';

/** The one live snapshot. Whoever has changed it says so by `changed`, without a wait between. */
export class Store {
  readonly snapshot: AppSnapshot;
  readonly #broadcast: Broadcast;
  readonly #saves: SaveQueue;
  readonly #onMark: OnMark;
  #nextChange: PromiseWithResolvers<void> | undefined;

  constructor(snapshot: AppSnapshot, broadcast: Broadcast, saves: SaveQueue, onMark: OnMark = () => {}) {
    this.snapshot = snapshot;
    this.#broadcast = broadcast;
    this.#saves = saves;
    this.#onMark = onMark;
  }

  /**
   * Shows a change and has it saved: `changed({ show: ['panes'], save: { panes: [pane.id] } })`. What is not shown or not
   * stored says so, by `[]` or `{}`.
   */
  changed<Shown extends keyof AppSnapshot = never>({ show, save }: Change<Shown>): void {
    if (!Array.isArray(show)) {
      for (const [channel, payload] of Object.entries(show)) this.#broadcast(channel as PushChannel, payload as never);
    } else if (show.length > 0) {
      this.#broadcast('state:patch', Object.fromEntries(show.map((key) => [key, this.snapshot[key]])));
    }
    for (const [domain, rows] of Object.entries(save) as [RowDomain, 'all' | RowIds][]) {
      if (rows === 'all') {
        this.#saves.mark(domain);
        this.#onMark(domain);
        continue;
      }
      for (const id of rows) {
        this.#saves.markRow(domain, id);
        this.#onMark(domain, id);
      }
    }
    this.#nextChange?.resolve();
    this.#nextChange = undefined;
  }

  /** For what waits until a record looks otherwise; it looks again after each change. */
  nextChange(): Promise<void> {
    this.#nextChange ??= Promise.withResolvers();
    return this.#nextChange.promise;
  }

  /** Tells of something that changes no record. */
  push<C extends Exclude<PushChannel, ChangeChannel>>(channel: C, payload: Pushes[C]): void {
    this.#broadcast(channel, payload);
  }
}
