import type { PushChannel, Pushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';

type Key = keyof AppSnapshot;
type Send = (channel: PushChannel, payload: unknown) => void;

/** A list that takes the main process longer than this to send is sent less often. */
const SLOW_MS = 10;
/** How many times its own duration a slow list rests before it is sent again. */
const REST = 4;

interface Waiting {
  value: unknown;
  /** When it was last changed, in the order of all changes. */
  change: number;
}

/**
 * A leg of the broadcast: to the window, or to web companions. A change to the state names whole lists, and agents change
 * the same list many times in a row, and a long one takes its time. So a list is sent once at the end of the turn, as it is
 * then, and a slow one rests in between. All other pushes go at once.
 */
export class PushQueue {
  readonly #send: Send;
  readonly #now: () => number;
  readonly #waiting = new Map<Key, Waiting>();
  readonly #restUntil = new Map<Key, number>();
  #changes = 0;
  #turnEnds = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(send: Send, now: () => number = () => performance.now()) {
    this.#send = send;
    this.#now = now;
  }

  push<C extends PushChannel>(channel: C, payload: Pushes[C]): void {
    if (channel !== 'state:patch') return this.#send(channel, payload);
    const change = ++this.#changes;
    for (const [key, value] of Object.entries(payload)) this.#waiting.set(key as Key, { value, change });
    if (this.#turnEnds) return;
    this.#turnEnds = true;
    setImmediate(() => {
      this.#turnEnds = false;
      this.#sendRested();
    });
  }

  /** Where a request begins. */
  mark(): number {
    return this.#changes;
  }

  /** Before the reply to a request: the page relies on having everything that the request has changed. */
  sendSince(mark: number): void {
    this.#sendThese([...this.#waiting].filter(([, { change }]) => change > mark));
  }

  #sendRested(): void {
    const now = this.#now();
    this.#sendThese([...this.#waiting].filter(([key]) => (this.#restUntil.get(key) ?? 0) <= now));
    clearTimeout(this.#timer);
    if (this.#waiting.size === 0) return;
    const next = Math.min(...[...this.#waiting.keys()].map((key) => this.#restUntil.get(key) ?? 0));
    this.#timer = setTimeout(() => this.#sendRested(), Math.max(next - this.#now(), 1));
    this.#timer.unref();
  }

  #sendThese(entries: [Key, Waiting][]): void {
    const small: Partial<Record<Key, unknown>> = {};
    for (const [key, { value }] of entries) {
      this.#waiting.delete(key);
      if (this.#restUntil.has(key)) this.#sendTimed(key, value);
      else small[key] = value;
    }
    const keys = Object.keys(small) as Key[];
    if (keys.length === 0) return;
    const start = this.#now();
    this.#send('state:patch', small);
    const restUntil = this.#restAfter(start);
    // Which of them was slow shows when each goes alone, from the next time on.
    if (restUntil) for (const key of keys) this.#restUntil.set(key, restUntil);
  }

  #sendTimed(key: Key, value: unknown): void {
    const start = this.#now();
    this.#send('state:patch', { [key]: value });
    const restUntil = this.#restAfter(start);
    if (restUntil) this.#restUntil.set(key, restUntil);
    else this.#restUntil.delete(key);
  }

  #restAfter(start: number): number | undefined {
    const end = this.#now();
    return end - start > SLOW_MS ? end + REST * (end - start) : undefined;
  }
}
