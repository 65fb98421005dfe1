/** All that a program has started, and how much memory they hold together. */
import { readdir, readFile } from 'node:fs/promises';
import { run } from './run.ts';

export interface ProcessRecord {
  pid: number;
  /** 0 where the system does not tell. */
  ppid: number;
  rssBytes: number;
}

const PAGE_SIZE = 4096;
const KIB = 1024;
const LISTING_TIMEOUT_MS = 10_000;

const isPid = (value: number) => Number.isInteger(value) && value > 0;

/** The resident bytes of each root and its descendants. Fails when the processes cannot be listed. */
export const readProcessTreeRss = async (rootPids: readonly number[]): Promise<Map<number, number>> => {
  const roots = [...new Set(rootPids)].filter(isPid);
  return roots.length ? sumDescendantRss(roots, await listProcesses()) : new Map();
};

let listing: Promise<ProcessRecord[]> | undefined;

/** Empty when the processes cannot be listed. Panes that are closed together share one list. */
export const descendantsOf = async (root: number): Promise<number[]> => {
  listing ??= listProcesses()
    .catch(() => [])
    .finally(() => (listing = undefined));
  const children = Map.groupBy(await listing, ({ ppid }) => ppid);
  const tree = new Set([root]);
  for (const pid of tree) for (const child of children.get(pid) ?? []) tree.add(child.pid);
  return [...tree].slice(1);
};

const listProcesses = async (): Promise<ProcessRecord[]> => {
  if (process.platform === 'linux') return readProcFolders();
  if (process.platform === 'darwin') return parsePs(await outputOf('ps', '-Ao', 'pid,ppid,rss'));
  if (process.platform === 'win32') return parseWindowsTasklist(await outputOf('tasklist', '/FO', 'CSV', '/NH'));
  return [];
};

const outputOf = async (bin: string, ...args: string[]): Promise<string> => {
  const { ok, stdout, stderr, error } = await run(bin, args, { timeoutMs: LISTING_TIMEOUT_MS });
  if (!ok) throw new Error(`${bin} did not list the processes: ${error?.message ?? stderr.trim()}`);
  return stdout;
};

const readProcFolders = async (): Promise<ProcessRecord[]> => {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const records = await Promise.all(
    pids.map(async (pid) => {
      try {
        const files = [readFile(`/proc/${pid}/stat`, 'utf8'), readFile(`/proc/${pid}/status`, 'utf8')] as const;
        const [stat, status] = await Promise.all(files);
        const [size, ppid] = [parseStat(stat), parsePpid(status)];
        return size && ppid !== null ? { ...size, ppid } : null;
      } catch {
        return null; // it has ended meanwhile
      }
    }),
  );
  return records.filter((record) => record !== null);
};

/** The program's name stands in parentheses, and may hold blanks and parentheses itself. */
export const parseStat = (text: string): Pick<ProcessRecord, 'pid' | 'rssBytes'> | null => {
  const nameEnd = text.lastIndexOf(')');
  if (nameEnd < 0) return null;
  const pid = Number(text.slice(0, text.indexOf(' ')));
  const pages = Number(
    text
      .slice(nameEnd + 2)
      .trim()
      .split(/\s+/)[21] ?? NaN,
  );
  return isPid(pid) && pages >= 0 && pages < Infinity ? { pid, rssBytes: pages * PAGE_SIZE } : null;
};

export const parsePpid = (text: string): number | null => {
  const found = /^PPid:\s*(\d+)\s*$/m.exec(text)?.[1];
  return found === undefined ? null : Number(found);
};

/** From `ps -Ao pid,ppid,rss`. */
export const parsePs = (text: string): ProcessRecord[] =>
  text
    .split(/\r?\n/)
    .slice(1)
    .flatMap((line) => {
      const [pid = NaN, ppid = NaN, kib = NaN] = line.trim().split(/\s+/).map(Number);
      const isWhole = isPid(pid) && Number.isInteger(ppid) && kib >= 0 && kib < Infinity;
      return isWhole ? [{ pid, ppid, rssBytes: kib * KIB }] : [];
    });

/** Windows writes the size with the separators and the unit of its language. */
export const parseWindowsTasklist = (text: string): ProcessRecord[] =>
  text.split(/\r?\n/).flatMap((line) => {
    const fields = [...line.matchAll(/"([^"]*)"/g)].map((match) => match[1]!);
    const pid = Number(fields[1]);
    const kib = Number(fields[4]?.replace(/\D/g, '') || NaN);
    return isPid(pid) && Number.isFinite(kib) ? [{ pid, ppid: 0, rssBytes: kib * KIB }] : [];
  });

/** A process under two roots counts toward both. */
export const sumDescendantRss = (roots: readonly number[], records: readonly ProcessRecord[]): Map<number, number> => {
  const sizes = new Map(records.map(({ pid, rssBytes }) => [pid, rssBytes]));
  const children = Map.groupBy(records, ({ ppid }) => ppid);
  const treeSize = (root: number) => {
    const tree = new Set([root]);
    let total = 0;
    for (const pid of tree) {
      const size = sizes.get(pid);
      if (size === undefined) continue;
      total += size;
      for (const child of children.get(pid) ?? []) tree.add(child.pid); // the loop comes to it too
    }
    return total;
  };
  return new Map(roots.map((root) => [root, treeSize(root)]));
};
