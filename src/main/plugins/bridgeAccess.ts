import { type After, afterRealTime } from './after.ts';

const DEFAULT_STOP_GRACE_MS = 30_000;

export interface CompanionBridge {
  readonly port: number;
  issueToken(label: string): string;
  revokeToken(label: string): unknown;
}

export interface CompanionBridges {
  current(): CompanionBridge | null;
  start(): Promise<CompanionBridge>;
  /** Takes the running bridge down, with all that belongs to it. */
  stop(): Promise<void>;
}

interface BridgeGrant {
  url: string;
  token: string;
}

/** Keeps the companion bridge running while a sidecar needs it. One that somebody else has started is never stopped. */
export class PluginBridgeAccess {
  readonly #bridges: CompanionBridges;
  readonly #after: After;
  readonly #consumers = new Set<string>();
  #isOwned = false;
  #isDisposed = false;
  #starting: Promise<CompanionBridge> | null = null;
  #stopping: Promise<void> | null = null;
  #cancelIdleStop: (() => void) | null = null;

  constructor(bridges: CompanionBridges, after = afterRealTime) {
    this.#bridges = bridges;
    this.#after = after;
  }

  /** The token reaches only missions, and replaces an older one of this key. */
  async acquire(key: string): Promise<BridgeGrant> {
    if (this.#isDisposed) throw new Error('bridge access is shut down');
    this.#keep();
    this.#consumers.add(key);
    try {
      await this.#stopping;
      const isWanted = () => this.#consumers.has(key);
      const bridge = isWanted() && (this.#bridges.current() ?? (await (this.#starting ??= this.#start())));
      if (!bridge || !isWanted()) throw new Error('released while the Bridge was starting');
      return { url: `http://127.0.0.1:${bridge.port}`, token: bridge.issueToken(key) };
    } catch (error) {
      this.#consumers.delete(key);
      this.#considerStop();
      throw error;
    }
  }

  release(key: string): void {
    if (!this.#consumers.delete(key)) return;
    this.#bridges.current()?.revokeToken(key);
    this.#considerStop();
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#keep();
    for (const key of this.#consumers) this.release(key);
    await this.#starting?.catch(() => {}); // whoever asked has been told
    await (this.#isOwned ? this.#stop() : this.#stopping);
  }

  async #start(): Promise<CompanionBridge> {
    try {
      const bridge = await this.#bridges.start();
      this.#isOwned = true;
      console.info(`[plugin-bridge] started on demand on 127.0.0.1:${bridge.port}`);
      return bridge;
    } finally {
      this.#starting = null;
    }
  }

  #keep(): void {
    this.#cancelIdleStop?.();
    this.#cancelIdleStop = null;
  }

  #considerStop(): void {
    if (this.#consumers.size > 0 || !this.#isOwned || this.#isDisposed) return;
    this.#cancelIdleStop ??= this.#after(DEFAULT_STOP_GRACE_MS, () => void this.#stop());
  }

  #stop(): Promise<void> {
    this.#keep();
    this.#isOwned = false;
    return (this.#stopping = this.#bridges
      .stop()
      .catch((error: Error) => console.warn(`[plugin-bridge] stop failed: ${error.message}`))
      .then(() => console.info('[plugin-bridge] stopped (no plugin needs it)')));
  }
}
