import { closeSync, type FSWatcher, openSync, readSync, statSync, watch } from 'node:fs';
import { open } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import { lineSplitter } from '@halvek/shared/lines';
import { type JsonObject, parseObject } from '../common/jsonFields.ts';

const PIECE_BYTES = 1024 * 1024;
/** Where the system has no file notices left to give: an editor can use them all up. */
const POLL_MS = 1000;

const LOOK_MS = 1200;
const SLOW_LOOK_MS = 10_000;
const SLOW_AFTER_TRIES = 150;
/** The caller knows the session, and waits for its file. */
const KNOWN_LOOK_MS = 300;

/** When to look again for a session's file. A CLI may write it only with the first prompt, which can be hours away. */
export const nextLookMs = (tries: number, isKnown = false): number =>
  isKnown ? KNOWN_LOOK_MS : tries < SLOW_AFTER_TRIES ? LOOK_MS : SLOW_LOOK_MS;

export interface JsonlReader {
  /** `isHistory`: it stood in the file before the program was started. */
  record(record: JsonObject, isHistory: boolean): void;
  /** All of the history has been read. */
  historyRead?(): void;
}

/** Reads the records of a file that grows, each once its line is complete. What can't be read is skipped. */
export class JsonlFollower {
  readonly #path: string;
  readonly #historyBytes: number;
  readonly #feed: (text: string) => void;
  readonly #reader: JsonlReader;
  readonly #decoder = new StringDecoder();
  #offset = 0;
  #watcher: FSWatcher | undefined;
  #poll: NodeJS.Timeout | undefined;
  #isReading = false;
  #hasChanged = false;
  #disposed = false;

  constructor(path: string, reader: JsonlReader, historyBytes = 0) {
    this.#path = path;
    this.#reader = reader;
    this.#historyBytes = historyBytes;
    this.#feed = lineSplitter((line) => {
      const record = parseObject(line);
      if (record && !this.#disposed) reader.record(record, this.#offset < historyBytes);
    });
  }

  /** How much of it has been read. */
  get bytesRead(): number {
    return this.#offset;
  }

  start(): void {
    const changed = () => void this.#read();
    const poll = () => {
      this.#watcher?.close();
      this.#poll ??= setInterval(changed, POLL_MS).unref();
    };
    try {
      this.#watcher = watch(this.#path, { persistent: false }, changed).on('error', poll);
    } catch {
      poll();
    }
    changed();
  }

  /** A notice that comes during a read may be the last one, so the file is then read again. */
  async #read(): Promise<void> {
    this.#hasChanged = true;
    if (this.#isReading) return;
    this.#isReading = true;
    while (this.#hasChanged && !this.#disposed) {
      this.#hasChanged = false;
      await this.#readNew().catch(() => {}); // the next notice tries again
    }
    this.#isReading = false;
  }

  async #readNew(): Promise<void> {
    const file = await open(this.#path);
    try {
      const { size } = await file.stat();
      while (this.#offset < size && !this.#disposed) {
        const from = this.#offset;
        const piece = Buffer.allocUnsafe(this.#pieceUpTo(size));
        const { bytesRead } = await file.read(piece, 0, piece.length, from);
        if (!bytesRead || this.#disposed) return;
        if (this.#offset === from) this.#take(piece.subarray(0, bytesRead)); // else `drain` was faster
      }
    } finally {
      await file.close();
    }
  }

  /** Reads what is left at once, also a last line without an end: the program has ended. */
  drain(): void {
    if (this.#disposed) return;
    let file: number;
    try {
      file = openSync(this.#path, 'r');
    } catch {
      return; // never written
    }
    try {
      const { size } = statSync(this.#path);
      while (this.#offset < size) {
        const piece = Buffer.allocUnsafe(this.#pieceUpTo(size));
        const bytesRead = readSync(file, piece, 0, piece.length, this.#offset);
        if (!bytesRead) break;
        this.#take(piece.subarray(0, bytesRead));
      }
      this.#feed('\n');
    } catch (error) {
      console.warn(`[panes] the end of ${this.#path} could not be read:`, error);
    } finally {
      closeSync(file);
    }
  }

  /** No piece goes over the end of the history. */
  #pieceUpTo(size: number): number {
    const end = this.#offset < this.#historyBytes ? Math.min(this.#historyBytes, size) : size;
    return Math.min(end - this.#offset, PIECE_BYTES);
  }

  #take(piece: Buffer) {
    this.#feed(this.#decoder.write(piece));
    const wasHistory = this.#offset < this.#historyBytes;
    this.#offset += piece.length;
    if (wasHistory && this.#offset >= this.#historyBytes) this.#reader.historyRead?.();
  }

  dispose(): void {
    this.#disposed = true;
    this.#watcher?.close();
    clearInterval(this.#poll);
  }
}
