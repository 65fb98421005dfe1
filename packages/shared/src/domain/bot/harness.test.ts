import { expect, test } from 'vitest';
import { BotHarness, type BotHarnessFact, BotHarnessFactPatch, restoreBotHarness } from './harness.ts';

const fact = (id: string): BotHarnessFact => ({
  id,
  scheduleId: 's1',
  botId: 'b1',
  kind: 'insight',
  text: 'Orders arrive on Mondays.',
  origin: 'user',
  pinned: true,
  sourceRun: 0,
  confirmations: 0,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
});
const stored = {
  scheduleId: 's1',
  botId: 'b1',
  facts: [fact('1'), fact('2')],
  takenBack: ['Orders arrive on Sundays.'],
  runs: [],
  lastInjected: 'x',
  updatedAt: '2026-01-01T00:00:00.000Z',
};

test('one damaged fact or run costs no other', () => {
  const restored = restoreBotHarness({
    ...stored,
    enabled: false,
    facts: [fact('1'), { ...fact('2'), kind: 'rumour' }, fact('3')],
    runs: [{ runNumber: -1 }],
  });
  expect(restored).toEqual({ ...stored, enabled: false, facts: [fact('1'), fact('3')] });
  expect(BotHarness.safeParse(restored).success).toBe(true);
});

test('a harness of an earlier version is on, one without a schedule is none', () => {
  expect(restoreBotHarness({ ...stored, takenBack: undefined })).toEqual({ ...stored, enabled: true, takenBack: [] });
  expect(restoreBotHarness({ ...stored, scheduleId: undefined })).toBeNull();
});

test('a patch changes only what it names', () => {
  expect(BotHarnessFactPatch.parse({})).toEqual({});
  expect(BotHarnessFactPatch.safeParse({ text: '  ' }).success).toBe(false);
});
