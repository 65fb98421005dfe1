import { expect, test } from 'vitest';
import { BotScheduleEvery, BotScheduleInput, BotSchedulePatch } from './schedule.ts';

test.each([
  [5, 'minutes', true],
  [4, 'minutes', false],
  [720, 'hours', true],
  [721, 'hours', false],
  [30, 'days', true],
  [31, 'days', false],
  [7.5, 'minutes', false],
  [5, 'weeks', false],
])('every %d %s: %s', (value, unit, valid) => {
  expect(BotScheduleEvery.safeParse({ value, unit }).success).toBe(valid);
});

test('a schedule loses the blanks around its name, and says what its interval must be', () => {
  const input = { botId: 'b1', name: ` ${'n'.repeat(80)} `, briefing: 'go', every: { value: 1, unit: 'hours' } };
  expect(BotScheduleInput.parse(input)).toEqual({ ...input, name: 'n'.repeat(80), enabled: true });
  expect(BotScheduleInput.safeParse({ ...input, name: '  ' }).success).toBe(false);
  expect(BotScheduleInput.safeParse({ ...input, every: { value: 4, unit: 'minutes' } }).error?.issues).toMatchObject([
    { path: ['every'], message: 'interval must be between 5 minutes and 30 days' },
  ]);
  expect(BotSchedulePatch.parse({})).toEqual({});
  expect(BotSchedulePatch.safeParse({ every: { value: 4, unit: 'minutes' } }).success).toBe(false);
});
