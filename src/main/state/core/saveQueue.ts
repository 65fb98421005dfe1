import { ALL_STATE_DOMAINS, type Dirty, type RowDomain, type StateDomain } from './domains.ts';

/** After the last change; a burst is written once. */
export const SAVE_DELAY_MS = 400;
/** After the first unsaved change, however busy the agents are. */
export const SAVE_LATEST_MS = 2000;
/** After a failed save, when nothing else changes. */
const SAVE_RETRY_MS = 30_000;

interface SaveQueueOptions {
  /** `waits`: until the disk has it, and all that was saved before. */
  save: (dirty: Dirty, waits: boolean) => void;
  onError: (error: unknown) => void;
  now: () => number;
}

/** Gathers what has changed and has it written soon. A failed save keeps its marks. */
export class SaveQueue {
  readonly #options: SaveQueueOptions;
  #dirty = new Map<StateDomain, 'all' | Set<string>>();
  #timer: NodeJS.Timeout | undefined;
  #firstMarkAt = 0;
  #hasSaved = false;
  #marks = 0;
  #isOnDisk = true;

  constructor(options: SaveQueueOptions) {
    this.#options = options;
  }

  /** Without a name: all of them. */
  mark(...domains: StateDomain[]): void {
    for (const domain of domains.length > 0 ? domains : ALL_STATE_DOMAINS) this.#dirty.set(domain, 'all');
    this.#arm();
  }

  markRow(domain: RowDomain, id: string): void {
    const rows = this.#dirty.get(domain) ?? new Set();
    if (rows !== 'all') this.#dirty.set(domain, rows.add(id));
    this.#arm();
  }

  /**
   * Has written what was changed by a request before that is answered, and what it has changed at once before the rest of
   * its work. A request without a change, such as a key press, costs nothing, and none waits for the disk, which would hold
   * all keys: the timer sees to that.
   */
  async answerSaved<T>(answer: () => T | Promise<T>): Promise<T> {
    let seen = this.#marks;
    const save = () => {
      if (this.#marks !== seen) this.#write(false);
      seen = this.#marks;
    };
    try {
      const result = answer();
      save();
      return await result;
    } finally {
      save();
    }
  }

  /** Has all on the disk, at once. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#isOnDisk) this.#dirty.set('meta', 'all'); // any write takes the earlier ones there
    this.#write(true);
  }

  #write(waits: boolean): void {
    if (this.#dirty.size === 0) return;
    const dirty = this.#dirty;
    this.#dirty = new Map();
    try {
      this.#options.save(dirty, waits);
      this.#hasSaved = true;
      this.#isOnDisk = waits;
    } catch (error) {
      for (const [domain, rows] of dirty) this.#putBack(domain, rows);
      clearTimeout(this.#timer);
      this.#timer = setTimeout(() => this.flush(), SAVE_RETRY_MS);
      this.#firstMarkAt = this.#options.now();
      this.#options.onError(error);
    }
  }

  /** Forgets what is waiting: the caller writes everything itself. */
  cancel(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#dirty = new Map();
  }

  #putBack(domain: StateDomain, rows: 'all' | Set<string>): void {
    const later = this.#dirty.get(domain);
    this.#dirty.set(domain, rows === 'all' || later === 'all' ? 'all' : new Set([...rows, ...(later ?? [])]));
  }

  #arm(): void {
    this.#marks++;
    // The file counts as filled once its settings record is there, so the first save writes it.
    if (!this.#hasSaved) this.#dirty.set('meta', 'all');
    const now = this.#options.now();
    if (!this.#timer) this.#firstMarkAt = now;
    clearTimeout(this.#timer);
    const delay = Math.max(0, Math.min(SAVE_DELAY_MS, this.#firstMarkAt + SAVE_LATEST_MS - now));
    this.#timer = setTimeout(() => this.flush(), delay);
  }
}
