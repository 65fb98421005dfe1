import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { createHostMemoryReader, parseProcMeminfo, parseVmStat, readHostMemory } from './hostMemory.ts';
import {
  parsePs,
  parseStat,
  parseWindowsTasklist,
  readProcessTreeRss,
  sumDescendantRss,
} from '../common/processTree.ts';

test.each([
  ['MemTotal:       16318412 kB\nMemFree: 1 kB\nMemAvailable:    8000000 kB\n', [16_710_053_888, 8_192_000_000]],
  ['MemTotal: 100 kB\nMemAvailable: 200 kB\n', [102_400, 102_400]],
  ['MemTotal: 100 kB\nMemFree: 50 kB\n', null],
])('/proc/meminfo %#', (text, expected) => {
  const reading = parseProcMeminfo(text, 5);
  expect(reading && [reading.totalBytes, reading.availableBytes]).toEqual(expected);
});

test('vm_stat counts pages of the size that it announces', () => {
  const text =
    'Mach Virtual Memory Statistics: (page size of 16384 bytes)\nPages free:        1000.\nPages active: 9.\n' +
    'Pages inactive:    2000.\nPages purgeable:    500.\n';
  expect(parseVmStat(text, 1e9, 5)).toMatchObject({ availableBytes: 57_344_000, source: 'vm_stat' });
  expect(parseVmStat(text.replace('purgeable', 'x'), 1e9, 5)).toBeNull();
});

test('a name with parentheses does not move the size', () => {
  const fields = Array.from({ length: 30 }, (_, index) => index + 3);
  expect(parseStat(`77 (my (odd) proc) S ${fields.slice(1).join(' ')}`)).toEqual({ pid: 77, rssBytes: 24 * 4096 });
  expect(parseStat('77 nothing')).toBeNull();
});

test('listings of other systems', () => {
  expect(parsePs('  PID  PPID    RSS\r\n    1     0   1024\n  bad line\n   42     1      8\n')).toEqual([
    { pid: 1, ppid: 0, rssBytes: 1024 * 1024 },
    { pid: 42, ppid: 1, rssBytes: 8192 },
  ]);
  const node = { pid: 4242, ppid: 0, rssBytes: 126_418_944 };
  expect(
    parseWindowsTasklist('"node.exe","4242","Console","1","123,456 K"\r\n"node.exe","4242","Console","1","123.456 K"'),
  ).toEqual([node, node]);
});

test('a tree counts all descendants, and nothing twice', () => {
  const records = [
    { pid: 1, ppid: 0, rssBytes: 1 },
    { pid: 2, ppid: 1, rssBytes: 10 },
    { pid: 3, ppid: 1, rssBytes: 100 },
    { pid: 4, ppid: 3, rssBytes: 1000 },
    { pid: 5, ppid: 99, rssBytes: 10_000 }, // its parent is gone
  ];
  expect([...sumDescendantRss([1, 3, 99], records)]).toEqual([
    [1, 1111],
    [3, 1100],
    [99, 0],
  ]);
});

test('the machine itself is read, with what a program has started', async () => {
  const shell = spawn('sh', ['-c', 'sleep 60 & echo up; wait'], { detached: true });
  await once(shell.stdout, 'data');
  const sizes = await readProcessTreeRss([shell.pid!, shell.pid!, 0, -5, 3.5]);
  expect([...sizes.keys()]).toEqual([shell.pid]);
  expect(sizes.get(shell.pid!)).toBeGreaterThan(500_000);
  process.kill(-shell.pid!, 'SIGKILL');

  const host = await readHostMemory();
  expect(host.availableBytes).toBeGreaterThan(0);
  expect(host.availableBytes).toBeLessThan(host.totalBytes);
});

test('the host is read once a second, and once for all who ask meanwhile', async () => {
  let clock = 0;
  let readings = 0;
  const sample = async (sampledAt: number) => {
    readings++;
    return { totalBytes: 2, availableBytes: 1, source: 'os' as const, sampledAt };
  };
  const read = createHostMemoryReader(sample, () => clock);
  await Promise.all([read(), read()]);
  clock = 999;
  await read();
  expect(readings).toBe(1);
  clock = 1000;
  expect((await read()).sampledAt).toBe(1000);
});
