/** Lets repeated asks about one state cost one frame. It holds answers, never verdicts: each ask has its own bars. */
import { isObject } from '../../common/jsonFields.ts';
import type { AnswerPayload, PreparedAsk } from '../pipeline.ts';

export interface CacheOptions {
  enabled?: boolean;
  maxEntries?: number;
  /** Short, so that no decision outlives the state that it was about. */
  ttlMs?: number;
}

/** The same text for records that differ only in the order of their fields. */
const stableStringify = (value: unknown): string => {
  if (value === undefined) return '[undefined]';
  if (!isObject(value)) return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) return `[${value.map(stableStringify).join()}]`;
  const names = Object.keys(value).toSorted();
  return `{${names.map((name) => `${JSON.stringify(name)}:${stableStringify(value[name])}`).join()}}`;
};

export class AnswerCache {
  /** The least recently used comes first. */
  readonly #entries = new Map<string, { at: number; payload: AnswerPayload }>();
  readonly #options: Required<CacheOptions>;

  constructor({ enabled = true, maxEntries = 64, ttlMs = 60_000 }: CacheOptions = {}) {
    this.#options = { enabled, maxEntries, ttlMs };
  }

  /** null: this ask shares nothing with others. */
  keyOf({ ask, state }: PreparedAsk): string | null {
    if (!this.#options.enabled || ask.noCache === true) return null;
    return [ask.model ?? 'ovix-latest', stableStringify(state), stableStringify(ask.questions)].join('\0');
  }

  read(key: string): AnswerPayload | null {
    const entry = this.#entries.get(key);
    this.#entries.delete(key);
    if (!entry || Date.now() - entry.at > this.#options.ttlMs) return null;
    this.#entries.set(key, entry);
    return entry.payload;
  }

  write(key: string, payload: AnswerPayload): void {
    this.#entries.delete(key);
    this.#entries.set(key, { at: Date.now(), payload });
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= this.#options.maxEntries) break;
      this.#entries.delete(oldest);
    }
  }

  clear(): void {
    this.#entries.clear();
  }
}
