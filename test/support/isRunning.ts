import { readdirSync, readFileSync } from 'node:fs';

/** Whether a process still runs; one that has ended and only waits for its parent does not. */
export const isRunning = (pid: number): boolean => {
  try {
    process.kill(pid, 0);
    if (process.platform !== 'linux') return true;
    return !/^\d+ \(.*\) [ZX]/s.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
};

/** The processes that were started by this one, and by those. */
export const family = (pid: number): number[] => {
  const children = readdirSync('/proc')
    .map(Number)
    .filter((id) => id && parentOf(id) === pid);
  return [...children, ...children.flatMap(family)];
};

const parentOf = (pid: number): number => {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return Number(stat.slice(stat.lastIndexOf(')') + 4).split(' ')[0]);
  } catch {
    return 0; // it has ended meanwhile
  }
};
