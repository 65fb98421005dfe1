import { expect, test } from 'vitest';
import { type AdmissionInput, decideAdmission, estimateFor, pressureFor } from './admission.ts';
import { createMemoryGovernor } from './governor.ts';

const MIB = 1024 ** 2;
const GIB = 1024 ** 3;
const claude = { adapter: 'claude', model: null, paneKind: 'agent' } as const;
const host = (available: number) => ({
  totalBytes: 16 * GIB,
  availableBytes: available * GIB,
  source: 'os' as const,
  sampledAt: 0,
});

test.each([
  [25, 100, 'ok'],
  [24.9, 100, 'tight'],
  [12, 100, 'tight'],
  [11.9, 100, 'critical'],
  [5, 0, 'critical'],
])('%d of %d available is %s', (available, total, level) => expect(pressureFor(available, total)).toBe(level));

test.each([
  [' Claude ', 'agent', [1, 2], 900 * MIB, 'prior'],
  ['claude', 'agent', [1, 2, NaN, -3], 900 * MIB, 'prior'],
  ['claude', 'agent', [1, 2, 6], 3, 'measured'],
  ['foo', 'agent', [], 512 * MIB, 'default'],
  ['constructor', 'shell', [], 40 * MIB, 'default'],
] as const)('a pane of %j (%s) that has measured %j', (adapter, paneKind, sizes, bytes, basis) => {
  const observed = new Map([['claude', sizes]]);
  expect(estimateFor({ adapter, paneKind, observed })).toEqual({ bytes, basis });
});

test.each([
  [{}, true, 'No action required.'],
  [{ availableBytes: 3.9 * GIB }, false, 'Memory is tight: do not open another agent now.'],
  [{ availableBytes: 3.9 * GIB, adapter: 'shell', paneKind: 'shell' }, true, 'No action'],
  [{ availableBytes: 1.9 * GIB, reserveBytes: 0 }, false, 'Short by 0 MiB; wait'], // critical, though it would fit
  [{ reclaimBytes: 6 * GIB }, false, 'Short by 388 MiB; wait'],
] as const)('admission with %j', (change, admit, suggestion) => {
  const input: AdmissionInput = {
    ...claude,
    ...host(8),
    reserveBytes: 1.5 * GIB,
    tightPct: 0.25,
    criticalPct: 0.12,
    ...change,
  };
  const verdict = decideAdmission(input);
  expect(verdict).toMatchObject({ admit, suggestion: expect.stringContaining(suggestion) });
  expect(verdict.code).toBe(admit ? undefined : 'INSUFFICIENT_MEMORY');
});

test('the governor keeps free what its panes have taken before, and learns what new ones take', async () => {
  let sizes: Map<number, number> | Error = new Map([
    [11, 300 * MIB],
    [12, 100 * MIB],
  ]);
  const governor = createMemoryGovernor({
    pidSource: {
      panePids: () => [
        { paneId: 'a', pid: 11 },
        { paneId: 'b', pid: 13 },
        { paneId: 'a', pid: 12 },
        { paneId: 'a', pid: 11 },
        { paneId: 'c', pid: 0 },
      ],
    },
    readHost: async () => host(8),
    readRss: async () => {
      if (sizes instanceof Error) throw sizes;
      return sizes;
    },
    now: () => 7,
  });
  expect((await governor.admit(claude)).reason).toBe(
    "Admission allowed: estimate 0.88 GiB fits in headroom 6.50 GiB (available 8.00 GiB, reserve 1.50 GiB, live panes' peaks 0.00 GiB).",
  );
  expect(await governor.snapshot()).toMatchObject({
    panes: [
      { paneId: 'a', pids: [11, 12], rssBytes: 400 * MIB, sampledAt: 7 },
      { paneId: 'b', rssBytes: 0 },
    ],
    pressure: 'ok',
  });

  governor.observe('a', 'claude', 1424 * MIB);
  governor.observe('a', 'claude', NaN);
  expect(await governor.admit(claude)).toMatchObject({ headroomBytes: 5.5 * GIB, basis: 'prior' });
  governor.observe('a', 'claude', 400 * MIB);
  governor.observe('b', 'claude', 0);
  expect(await governor.admit(claude)).toMatchObject({ estimateBytes: 608 * MIB, basis: 'measured' });

  sizes = new Error('no listing');
  await expect(governor.snapshot()).rejects.toThrow('no listing');
  expect(await governor.admit(claude)).toMatchObject({ admit: true, headroomBytes: 6.5 * GIB });
});

test('the pane whose peak rose longest ago is forgotten first', async () => {
  const governor = createMemoryGovernor({
    pidSource: { panePids: () => ['0', '1'].map((paneId, index) => ({ paneId, pid: index + 1 })) },
    readHost: async () => host(8),
    readRss: async () => new Map(),
  });
  for (let pane = 0; pane < 200; pane++) governor.observe(String(pane), 'shell', GIB);
  governor.observe('0', 'shell', 2 * GIB);
  governor.observe('200', 'shell', GIB); // pushes out pane 1
  expect((await governor.admit(claude)).headroomBytes).toBe(4.5 * GIB);
});
