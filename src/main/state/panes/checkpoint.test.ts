import { expect, test } from 'vitest';
import { type CheckpointInput, decide, nudgeThreshold } from './checkpoint.ts';

const idle: CheckpointInput = {
  enabled: true,
  isMaestro: false,
  status: 'idle',
  awaitsAnswer: () => false,
  contextTokens: 90_000,
  limit: 120_000,
  nearLimitPct: 0.75,
  alreadyNudged: false,
};

test.each([
  ['exactly at the threshold', {}, true],
  ['exactly at the limit', { contextTokens: 120_000 }, true],
  ['above the limit', { contextTokens: 120_001 }, 'exhausted'],
  ['below the threshold, though busy', { contextTokens: 89_999, status: 'thinking' }, 'below_threshold'],
  ['busy', { status: 'tool_use' }, 'not_idle'],
  ['a question is open', { awaitsAnswer: () => true }, 'awaiting_answer'],
  ['told already', { alreadyNudged: true }, 'already_nudged'],
  ['no limit', { limit: null }, 'no_limit'],
  ['a maestro', { isMaestro: true }, 'maestro_pane'],
  ['switched off', { enabled: false }, 'disabled'],
] as const)('%s', (_, change, expected) => {
  const decision = decide({ ...idle, ...change });
  expect(decision.nudge || decision.outcome).toBe(expected);
});

test('the threshold has no error of binary fractions, and the prompt names the share', () => {
  expect(nudgeThreshold(120_000, 0.55)).toBe(66_000);
  expect(nudgeThreshold(101, 0.5)).toBe(51);
  expect(decide(idle)).toMatchObject({ prompt: expect.stringContaining('at ~75% of the 120000-token pane limit.') });
});
