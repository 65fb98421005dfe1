import type { PanePid } from '../panes/contract.ts';
import {
  adapterKey,
  type AdmissionRequest,
  type AdmissionVerdict,
  decideAdmission,
  DEFAULT_CRITICAL_PCT,
  DEFAULT_RESERVE_BYTES,
  DEFAULT_TIGHT_PCT,
  type MemoryPressureLevel,
  pressureFor,
} from './admission.ts';
import { type HostMemory, readHostMemory } from './hostMemory.ts';
import { readProcessTreeRss } from '../common/processTree.ts';

const MAX_SAMPLES_PER_ADAPTER = 20;
const MAX_TRACKED_PANES = 200;

export interface PaneMemory {
  paneId: string;
  pids: number[];
  /** The memory of all its processes and of what they have started. */
  rssBytes: number;
  sampledAt: number;
}

export interface MemorySnapshot {
  host: HostMemory;
  panes: PaneMemory[];
  /** The memory of this process alone. */
  evuRssBytes: number;
  pressure: MemoryPressureLevel;
}

export interface MemoryGovernorOptions {
  pidSource: { panePids(): readonly PanePid[] };
  reserveBytes?: number;
  tightPct?: number;
  criticalPct?: number;
  now?: () => number;
  readHost?: () => Promise<HostMemory>;
  readRss?: (rootPids: number[]) => Promise<Map<number, number>>;
}

/** Measures memory, learns what panes take, and says whether one more may start. It never closes a pane. */
export interface MemoryGovernor {
  host(): Promise<HostMemory>;
  /** This and `snapshot` fail when the system does not list its processes. */
  panes(): Promise<PaneMemory[]>;
  snapshot(): Promise<MemorySnapshot>;
  admit(request: AdmissionRequest): Promise<AdmissionVerdict>;
  /** Learns from one measurement of a pane. */
  observe(paneId: string, adapter: string, rssBytes: number): void;
  dispose(): void;
}

export const createMemoryGovernor = ({
  pidSource,
  reserveBytes = DEFAULT_RESERVE_BYTES,
  tightPct = DEFAULT_TIGHT_PCT,
  criticalPct = DEFAULT_CRITICAL_PCT,
  now = Date.now,
  readHost = readHostMemory,
  readRss = readProcessTreeRss,
}: MemoryGovernorOptions): MemoryGovernor => {
  const observed = new Map<string, number[]>();
  /** The panes whose peaks were raised last come last. Closed panes stay: they help to judge later ones. */
  const peaks = new Map<string, { adapter: string; bytes: number }>();
  let disposed = false;

  const addSample = (samples: Map<string, number[]>, adapter: string, bytes: number) =>
    samples.set(adapter, [...(samples.get(adapter) ?? []), bytes].slice(-MAX_SAMPLES_PER_ADAPTER));

  const panes = async (): Promise<PaneMemory[]> => {
    const pidsOf = new Map<string, Set<number>>();
    for (const { paneId, pid } of pidSource.panePids()) {
      if (!Number.isInteger(pid) || pid <= 0) continue;
      pidsOf.set(paneId, (pidsOf.get(paneId) ?? new Set()).add(pid));
    }
    const sizes = await readRss([...new Set([...pidsOf.values()].flatMap((pids) => [...pids]))]);
    const sampledAt = now();
    return [...pidsOf].map(([paneId, pids]) => ({
      paneId,
      pids: [...pids],
      rssBytes: [...pids].reduce((sum, pid) => sum + Math.max(0, sizes.get(pid) ?? 0), 0),
      sampledAt,
    }));
  };

  return {
    host: readHost,
    panes,

    async snapshot() {
      const [host, sizes] = await Promise.all([readHost(), panes()]);
      const pressure = pressureFor(host.availableBytes, host.totalBytes, tightPct, criticalPct);
      return { host, panes: sizes, evuRssBytes: process.memoryUsage.rss(), pressure };
    },

    async admit(request) {
      const [host, live] = await Promise.all([readHost(), panes().catch(() => [])]);
      const reclaimBytes = live.reduce(
        (sum, { paneId, rssBytes }) => sum + Math.max(0, (peaks.get(paneId)?.bytes ?? 0) - rssBytes),
        0,
      );
      const peakSamples = new Map<string, number[]>();
      for (const { adapter, bytes } of peaks.values()) addSample(peakSamples, adapter, bytes);
      return decideAdmission({
        ...request,
        availableBytes: host.availableBytes,
        totalBytes: host.totalBytes,
        reserveBytes,
        tightPct,
        criticalPct,
        reclaimBytes,
        observed,
        peaks: peakSamples,
      });
    },

    observe(paneId, adapter, rssBytes) {
      if (disposed || !(rssBytes >= 0 && rssBytes < Infinity)) return;
      const key = adapterKey(adapter);
      addSample(observed, key, rssBytes);
      if (rssBytes <= (peaks.get(paneId)?.bytes ?? -1)) return;
      peaks.delete(paneId);
      peaks.set(paneId, { adapter: key, bytes: rssBytes });
      if (peaks.size > MAX_TRACKED_PANES) peaks.delete(peaks.keys().next().value!);
    },

    dispose() {
      disposed = true;
      observed.clear();
      peaks.clear();
    },
  };
};
