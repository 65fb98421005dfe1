import { setTimeout as wait } from 'node:timers/promises';
import type { CaptureSource, DisplayCapture } from '../../../runtime/displayCapture.ts';

export interface DisplaySource {
  id: string;
  label: string;
  capture: CaptureSource;
}

export interface CaptureBackend {
  listSources(): Promise<DisplaySource[]>;
  open(source: CaptureSource, abort: AbortSignal): Promise<DisplayCapture>;
}

/** One watcher's hold on a source. */
export interface Viewer {
  /** One JPEG; null when the source has gone. */
  grab(width: number): Promise<Buffer | null>;
  release(): void;
}

interface Entry {
  source: DisplaySource;
  /** null: it did not open. */
  capture: Promise<DisplayCapture | null>;
  abort: AbortController;
  viewers: number;
  idle?: NodeJS.Timeout;
}

export const JPEG_QUALITY = 60;
const LIST_TIMEOUT_MS = 10_000;
/** A page that is loaded anew finds its capture still running. */
const IDLE_GRACE_MS = 5000;

/** Screens and windows: each is captured once, however many watch it, and only while somebody does. */
export class DisplayCaptureSessions {
  readonly #backend: CaptureBackend;
  readonly #listTtlMs: number;
  readonly #entries = new Map<string, Entry>();
  #listed = { at: -Infinity, sources: [] as DisplaySource[] };
  #listing: Promise<void> | undefined;
  #isClosed = false;

  constructor(backend: CaptureBackend, listTtlMs: number) {
    this.#backend = backend;
    this.#listTtlMs = listTtlMs;
  }

  /** Never fails. While something is captured, the system is not asked anew. */
  async listSources(): Promise<DisplaySource[]> {
    if (Date.now() - this.#listed.at < this.#listTtlMs) return this.#listed.sources;
    if (this.#entries.size === 0) await this.#refresh();
    const open = [...this.#entries.values()].map(({ source }) => source);
    return [...open, ...this.#listed.sources.filter(({ id }) => !this.#entries.has(id))];
  }

  /** null when the source is gone or not granted. */
  async acquire(source: DisplaySource): Promise<Viewer | null> {
    if (this.#isClosed) return null;
    const entry = this.#entries.get(source.id) ?? this.#open(source);
    entry.viewers++;
    clearTimeout(entry.idle);
    const capture = await entry.capture;
    if (!capture) return null;
    return {
      grab: async (width) => {
        const frame = await capture.grab({ width, quality: JPEG_QUALITY });
        if (!frame) void this.#tearDown(entry);
        return frame?.bytes ?? null;
      },
      release: () => {
        if (--entry.viewers === 0) entry.idle = setTimeout(() => void this.#tearDown(entry), IDLE_GRACE_MS).unref();
      },
    };
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await Promise.all([...this.#entries.values()].map((entry) => this.#tearDown(entry)));
  }

  /** One that takes too long goes on, and fills the list when it ends. */
  async #refresh(): Promise<void> {
    this.#listing ??= this.#backend
      .listSources()
      .then((sources) => void (this.#listed = { at: Date.now(), sources }))
      .catch((error: Error) => console.warn(`[capture] listing sources failed: ${error.message}`))
      .finally(() => (this.#listing = undefined));
    if (await Promise.race([this.#listing, wait(LIST_TIMEOUT_MS, true, { ref: false })])) {
      console.warn(
        `[capture] source enumeration timed out after ${LIST_TIMEOUT_MS}ms — answering with the cached list`,
      );
    }
  }

  #open(source: DisplaySource): Entry {
    const abort = new AbortController();
    const capture = this.#backend.open(source.capture, abort.signal).catch((error: Error) => {
      if (!abort.signal.aborted) console.warn(`[capture] opening ${source.id} failed: ${error.message}`);
      this.#entries.delete(source.id);
      return null;
    });
    const entry = { source, capture, abort, viewers: 0 };
    this.#entries.set(source.id, entry);
    return entry;
  }

  async #tearDown(entry: Entry): Promise<void> {
    if (this.#entries.get(entry.source.id) !== entry) return;
    this.#entries.delete(entry.source.id);
    clearTimeout(entry.idle);
    entry.abort.abort();
    await (await entry.capture)?.close();
  }
}
