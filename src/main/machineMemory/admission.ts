/** The rules by which one more pane may start, as plain arithmetic. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { own } from '@halvek/shared/values';

export interface AdmissionRequest {
  adapter: AdapterId;
  model: string | null;
  paneKind: 'agent' | 'shell' | 'browser';
}

export interface AdmissionVerdict {
  admit: boolean;
  estimateBytes: number;
  headroomBytes: number;
  reserveBytes: number;
  pressure: 'ok' | 'tight' | 'critical';
  code?: 'INSUFFICIENT_MEMORY';
  reason: string;
  suggestion: string;
  basis: 'measured' | 'prior' | 'default';
  decidedBy: 'policy' | 'ovix';
}

export type MemoryPressureLevel = AdmissionVerdict['pressure'];

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;

/** Kept free for the rest of the machine. */
export const DEFAULT_RESERVE_BYTES = 1.5 * GIB;
/** Shares of the machine's memory: with less available, memory is tight or critical. */
export const DEFAULT_TIGHT_PCT = 0.25;
export const DEFAULT_CRITICAL_PCT = 0.12;

/** What a pane takes, as long as too few of its kind have been measured. */
const ADAPTER_PRIORS_BYTES: Readonly<Record<string, number>> = {
  claude: 900 * MIB,
  codex: 700 * MIB,
  gemini: 700 * MIB,
  grok: 700 * MIB,
  cursor: 700 * MIB,
  evu: 600 * MIB,
  shell: 40 * MIB,
  browser: 350 * MIB,
};
const UNKNOWN_ADAPTER_DEFAULT_BYTES = 512 * MIB;
const MIN_SAMPLES = 3;

/** Measured sizes by adapter. */
type Samples = ReadonlyMap<string, readonly number[]>;

export const adapterKey = (adapter: string): string => adapter.trim().toLowerCase();
export const formatGiB = (bytes: number): string => `${(bytes / GIB).toFixed(2)} GiB`;
export const formatMiB = (bytes: number): string => `${Math.ceil(Math.max(0, bytes) / MIB)} MiB`;

export const pressureFor = (
  availableBytes: number,
  totalBytes: number,
  tightPct = DEFAULT_TIGHT_PCT,
  criticalPct = DEFAULT_CRITICAL_PCT,
): MemoryPressureLevel => {
  const share = availableBytes / totalBytes;
  if (totalBytes <= 0 || share < criticalPct) return 'critical';
  return share < tightPct ? 'tight' : 'ok';
};

const mean = (values: readonly number[]) => Math.round(values.reduce((sum, value) => sum + value, 0) / values.length);
const median = (values: readonly number[]) => {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.length / 2;
  return mean(sorted.slice(Math.ceil(middle) - 1, Math.floor(middle) + 1));
};

interface EstimateInput extends Pick<AdmissionRequest, 'paneKind'> {
  adapter: string;
  /** Sizes that panes had at some moment. */
  observed?: Samples;
  /** The highest size of each pane. */
  peaks?: Samples;
}

/** What a new pane will take when it is at its largest. */
export const estimateFor = ({
  adapter,
  paneKind,
  observed,
  peaks,
}: EstimateInput): { bytes: number; basis: AdmissionVerdict['basis'] } => {
  const key = adapterKey(adapter);
  const enough = (samples?: Samples) => {
    const usable = (samples?.get(key) ?? []).filter((bytes) => bytes >= 0 && bytes < Infinity);
    return usable.length >= MIN_SAMPLES ? usable : null;
  };
  const [sizes, tops] = [enough(observed), enough(peaks)];
  if (sizes || tops) return { bytes: Math.max(sizes ? mean(sizes) : 0, tops ? median(tops) : 0), basis: 'measured' };
  const prior = own(ADAPTER_PRIORS_BYTES, key);
  if (prior !== undefined) return { bytes: prior, basis: 'prior' };
  return { bytes: own(ADAPTER_PRIORS_BYTES, paneKind) ?? UNKNOWN_ADAPTER_DEFAULT_BYTES, basis: 'default' };
};

export interface AdmissionInput extends EstimateInput {
  availableBytes: number;
  totalBytes: number;
  reserveBytes: number;
  tightPct: number;
  criticalPct: number;
  /** What the running panes will take again when they work as hard as they have before. */
  reclaimBytes?: number;
}

export const decideAdmission = (input: AdmissionInput): AdmissionVerdict => {
  const [available, reserve, reclaim] = [input.availableBytes, input.reserveBytes, input.reclaimBytes ?? 0].map(
    (bytes) => Math.max(0, bytes),
  ) as [number, number, number];
  const headroomBytes = Math.max(0, available - reserve - reclaim);
  const pressure = pressureFor(available, input.totalBytes, input.tightPct, input.criticalPct);
  const { bytes: estimateBytes, basis } = estimateFor(input);
  const fits = estimateBytes <= headroomBytes;
  const waits = pressure === 'tight' && input.paneKind === 'agent';
  const verdict = {
    estimateBytes,
    headroomBytes,
    reserveBytes: reserve,
    pressure,
    basis,
    decidedBy: 'policy',
  } as const;
  const [estimate, headroom] = [formatGiB(estimateBytes), formatGiB(headroomBytes)];
  const rest = `available ${formatGiB(available)}, reserve ${formatGiB(reserve)}`;

  if (fits && !waits && pressure !== 'critical') {
    return {
      admit: true,
      ...verdict,
      reason: `Admission allowed: estimate ${estimate} fits in headroom ${headroom} (${rest}, live panes' peaks ${formatGiB(reclaim)}).`,
      suggestion: 'No action required.',
    };
  }
  return {
    admit: false,
    ...verdict,
    code: 'INSUFFICIENT_MEMORY',
    reason: `Insufficient memory: estimate ${estimate}, headroom ${headroom}, ${rest}, room the live panes take back at their peaks ${formatGiB(reclaim)}; pressure is ${pressure}.`,
    suggestion:
      waits && fits
        ? 'Memory is tight: do not open another agent now. Wait for a running pane to finish (pane_wait_any) and reuse it for the next task, or close an idle one.'
        : `Short by ${formatMiB(estimateBytes - headroomBytes)}; wait for a running pane to finish (pane_wait_any) and reuse it for the next task instead of opening a new one, or close the largest idle pane.`,
  };
};
