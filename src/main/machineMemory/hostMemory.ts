/** How much memory this machine has, and how much of it is still free to take. */
import { readFile } from 'node:fs/promises';
import { freemem, totalmem } from 'node:os';
import { run } from '../common/run.ts';

export interface HostMemory {
  totalBytes: number;
  availableBytes: number;
  source: 'proc' | 'vm_stat' | 'win' | 'os';
  sampledAt: number;
}

const CACHE_MS = 1000;
const KIB = 1024;
const VM_STAT_TIMEOUT_MS = 5000;

const fromSystem = (sampledAt: number, source: 'win' | 'os'): HostMemory => ({
  totalBytes: totalmem(),
  availableBytes: freemem(),
  source,
  sampledAt,
});

const measured = (
  totalBytes: number,
  availableBytes: number,
  source: HostMemory['source'],
  sampledAt: number,
): HostMemory | null => {
  if (!(totalBytes > 0) || Number.isNaN(availableBytes)) return null;
  return { totalBytes, availableBytes: Math.min(availableBytes, totalBytes), source, sampledAt };
};

const numberAt = (pattern: RegExp, text: string) => Number(pattern.exec(text)?.[1] ?? NaN);

/** From the text of /proc/meminfo. */
export const parseProcMeminfo = (text: string, sampledAt: number): HostMemory | null => {
  const bytesOf = (key: string) => numberAt(new RegExp(`^${key}\\s*:\\s*(\\d+)\\s*(?:kB)?\\s*$`, 'm'), text) * KIB;
  return measured(bytesOf('MemTotal'), bytesOf('MemAvailable'), 'proc', sampledAt);
};

/** From the output of `vm_stat`, which counts pages and does not tell the total. */
export const parseVmStat = (text: string, totalBytes: number, sampledAt: number): HostMemory | null => {
  const pageSize = numberAt(/page size of\s*(\d+)\s*bytes/i, text);
  const pages = (name: string) => numberAt(new RegExp(`^Pages ${name}:\\s*(\\d+)`, 'im'), text);
  const available = (pages('free') + pages('inactive') + pages('purgeable')) * pageSize;
  return pageSize > 0 ? measured(totalBytes, available, 'vm_stat', sampledAt) : null;
};

const sampleHostMemory = async (sampledAt: number): Promise<HostMemory> => {
  if (process.platform === 'win32') return fromSystem(sampledAt, 'win');
  let reading: HostMemory | null = null;
  if (process.platform === 'linux') {
    reading = parseProcMeminfo(await readFile('/proc/meminfo', 'utf8').catch(() => ''), sampledAt);
  } else if (process.platform === 'darwin') {
    reading = parseVmStat((await run('vm_stat', [], { timeoutMs: VM_STAT_TIMEOUT_MS })).stdout, totalmem(), sampledAt);
  }
  return reading ?? fromSystem(sampledAt, 'os');
};

/** Reads at most once a second, whatever the number of callers. */
export const createHostMemoryReader = (sample = sampleHostMemory, now = Date.now): (() => Promise<HostMemory>) => {
  let last: HostMemory | undefined;
  let reading: Promise<HostMemory> | undefined;
  return async () => {
    if (last && last.sampledAt + CACHE_MS > now()) return last;
    reading ??= sample(now()).finally(() => (reading = undefined));
    return (last = await reading);
  };
};

/** Never fails. */
export const readHostMemory = createHostMemoryReader();
