import { setImmediate } from 'node:timers/promises';
import { Runtime, type RuntimeOptions } from '../../runtime/runtime.ts';
import type { Window, WindowOptions } from '../../runtime/window.ts';

/** After so many crashes within a minute, starting again will not help. */
const CRASHES_PER_MINUTE = 3;

/** The browser that shows the app. It starts while the services are made, and anew when it has crashed. */
export class Desktop {
  /** Settles when the browser's process runs, or never will. */
  readonly launched: Promise<void>;
  readonly #options: RuntimeOptions;
  #runtime: Promise<Runtime>;
  #crashes: number[] = [];
  readonly #closing = new AbortController();

  constructor(options: RuntimeOptions) {
    this.#options = options;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.launched = promise;
    this.#runtime = this.#start(resolve);
    this.#runtime.catch(() => resolve());
  }

  async openWindow(options: WindowOptions): Promise<Window> {
    return (await this.#runtime).openWindow(options);
  }

  async removeProfile(profile: string): Promise<boolean> {
    return (await this.#runtime).removeProfile(profile);
  }

  /** Why the browser did not start; null when it did. */
  failure(): Promise<Error | null> {
    return this.#runtime.then(
      () => null,
      (error: Error) => error,
    );
  }

  /** Whether a window that is gone went with the whole browser. Then the next one opens in a new browser. */
  async hasCrashed(): Promise<boolean> {
    if (this.#closing.signal.aborted) return false; // a browser that does not end in time is killed
    const { ended } = await this.#runtime;
    // The browser's end closes its windows a moment before it is known how it ended.
    if ((await Promise.race([ended, setImmediate('running')])) !== 'crashed') return false;
    this.#runtime = this.#start();
    return true;
  }

  /** False when it happens again and again. */
  mayRecover(now = Date.now()): boolean {
    this.#crashes = [...this.#crashes.filter((at) => now - at < 60_000), now];
    return this.#crashes.length <= CRASHES_PER_MINUTE;
  }

  async close(): Promise<void> {
    this.#closing.abort();
    await this.#runtime.then((runtime) => runtime.close()).catch(() => {}); // it never started
  }

  #start(launched?: () => void): Promise<Runtime> {
    const runtime = Runtime.start(this.#options, { launched, abort: this.#closing.signal });
    runtime.catch(() => {}); // whoever opens a window hears of it
    return runtime;
  }
}
