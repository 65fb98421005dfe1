import type { Pane } from '@halvek/shared/domain/pane';
import { DEFAULT_CRITICAL_PCT, DEFAULT_TIGHT_PCT, type MemoryPressureLevel, pressureFor } from './admission.ts';
import type { MemoryGovernor, MemorySnapshot } from './governor.ts';

const DEFAULT_INTERVAL_MS = 5000;
/** The least time between two samples while no pane works. */
const DEFAULT_IDLE_INTERVAL_MS = 30_000;
/** How long a pane must have been silent before it is proposed for closing. */
const DEFAULT_IDLE_PANE_MS = 120_000;

type WatchedPane = Pick<Pane, 'id' | 'label' | 'missionId' | 'byPerson' | 'status' | 'closedAt'>;

interface PressureMonitorOptions {
  governor: Pick<MemoryGovernor, 'snapshot'>;
  panes: () => readonly WatchedPane[];
  /** The time since the pane's last event; null when it has had none. */
  paneSilentMs: (paneId: string) => number | null;
  publishSnapshot: (snapshot: MemorySnapshot) => void;
  reportToMaestro: (missionId: string, summary: string) => void;
  /** The governor's own, so that both see the same pressure. */
  tightPct?: number;
  criticalPct?: number;
  intervalMs?: number;
  idleIntervalMs?: number;
  idlePaneMs?: number;
  now?: () => number;
}

/** Samples the memory while panes run, and tells the maestros when it gets short. It never closes a pane. */
export class MemoryPressureMonitor {
  readonly #options: Required<PressureMonitorOptions>;
  #timer: NodeJS.Timeout | undefined;
  #level: MemoryPressureLevel | undefined;
  #sampledAt = -Infinity;
  #isSampling = false;
  #disposed = false;

  constructor(options: PressureMonitorOptions) {
    this.#options = {
      tightPct: DEFAULT_TIGHT_PCT,
      criticalPct: DEFAULT_CRITICAL_PCT,
      intervalMs: DEFAULT_INTERVAL_MS,
      idleIntervalMs: DEFAULT_IDLE_INTERVAL_MS,
      idlePaneMs: DEFAULT_IDLE_PANE_MS,
      now: Date.now,
      ...options,
    };
  }

  start(): void {
    if (this.#disposed || this.#timer) return;
    this.#timer = setInterval(() => void this.sample(), this.#options.intervalMs);
  }

  dispose(): void {
    this.#disposed = true;
    clearInterval(this.#timer);
  }

  /** One tick. It fails with the governor's snapshot; the next one tries again. */
  async sample(): Promise<void> {
    const { governor, now, tightPct, criticalPct, publishSnapshot } = this.#options;
    if (this.#disposed || this.#isSampling || this.#mayWait()) return;
    this.#isSampling = true;
    try {
      const measured = await governor.snapshot();
      if (this.#disposed) return;
      this.#sampledAt = now();
      const { availableBytes, totalBytes } = measured.host;
      const pressure = pressureFor(availableBytes, totalBytes, tightPct, criticalPct);
      const snapshot = { ...measured, pressure };
      publishSnapshot(snapshot);
      if (pressure === this.#level) return;
      this.#report(snapshot);
      this.#level = pressure;
    } finally {
      this.#isSampling = false;
    }
  }

  #mayWait(): boolean {
    const { panes, now, idleIntervalMs } = this.#options;
    if (now() - this.#sampledAt >= idleIntervalMs) return false;
    return panes().every(({ closedAt, status }) => closedAt || status === 'idle' || status === 'done');
  }

  #report(snapshot: MemorySnapshot): void {
    const { pressure, host } = snapshot;
    if (pressure === 'ok') return;
    const available = mib(host.availableBytes);
    if (pressure === 'tight') {
      return this.#tellAll(
        `Memory pressure is tight: ${available} available of ${mib(host.totalBytes)}. No pane was closed; review active panes before starting more work.`,
      );
    }
    const idle = this.#largestIdlePane(snapshot);
    if (!idle) {
      return this.#tellAll(
        `CRITICAL memory pressure: ${available} available. No safely idle pane is eligible for eviction; no pane was closed automatically.`,
      );
    }
    this.#options.reportToMaestro(
      idle.missionId,
      `CRITICAL memory pressure: ${available} available. Eviction recommendation only — close idle pane ${idle.paneLabel} (${idle.paneId}) to reclaim about ${mib(idle.rssBytes)}; no pane was closed automatically.`,
    );
  }

  #tellAll(summary: string): void {
    const open = this.#options.panes().filter(({ closedAt }) => !closedAt);
    const missions = new Set(open.map(({ missionId }) => missionId));
    for (const missionId of missions) if (missionId) this.#options.reportToMaestro(missionId, summary);
  }

  #largestIdlePane(snapshot: MemorySnapshot) {
    const { panes, paneSilentMs, idlePaneMs } = this.#options;
    const sizes = new Map(snapshot.panes.map(({ paneId, rssBytes }) => [paneId, rssBytes]));
    const candidates = panes().flatMap(({ id, label, missionId, byPerson, status, closedAt }) => {
      const rssBytes = sizes.get(id) ?? 0;
      if (closedAt || !missionId || byPerson || status !== 'idle' || !(rssBytes > 0)) return [];
      if ((paneSilentMs(id) ?? -1) < idlePaneMs) return [];
      return [{ paneId: id, paneLabel: label, missionId, rssBytes }];
    });
    return candidates.toSorted((a, b) => b.rssBytes - a.rssBytes || (a.paneId < b.paneId ? -1 : 1))[0];
  }
}

const mib = (bytes: number) => `${Math.round(bytes / 1024 ** 2)} MiB`;
