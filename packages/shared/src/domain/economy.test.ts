import { expect, test } from 'vitest';
import { type EconomyInput, formatTokens, summarizeEconomy, tierFor } from './economy.ts';

test.each([
  ['grok-4.6', 'frontier'], // against its catalogue row
  ['composer-2.5-fast', 'fast'],
  ['opus', 'frontier'],
  ['claude-haiku-4-5-20251001', 'fast'],
  ['claude-haiku-5-5', 'fast'],
  ['constructor', 'standard'],
])('the tier of "%s" is %s', (model, tier) => {
  expect(tierFor(model)).toBe(tier);
});

test.each([
  [999, '999'],
  [1499, '1k'],
  [1500, '2k'],
  [1_000_000, '1.0M'],
  [1_150_000, '1.2M'],
  [9_999_999, '10.0M'],
  [12_500_000, '13M'],
])('%d tokens are written %s', (tokens, text) => {
  expect(formatTokens(tokens)).toBe(text);
});

const sonnet: EconomyInput = {
  adapter: 'claude',
  model: 'sonnet',
  inputTokens: 1_000_000,
  outputTokens: 100_000,
  cacheRead: 0,
  cacheWrite: 0,
  usd: 3,
};

test('savings are measured against one frontier model, also those of cheaper frontier models', () => {
  const evu: EconomyInput = { ...sonnet, adapter: 'evu', model: 'evu-max', usd: 0 };
  expect(summarizeEconomy([sonnet, evu])).toEqual({
    totalTokens: 2_200_000,
    actualUsd: 3,
    baselineUsd: 30,
    savedUsd: 27,
    savedPct: 90,
    byAdapter: { claude: { tokens: 1_100_000, usd: 3 }, evu: { tokens: 1_100_000, usd: 0 } },
    byTier: {
      frontier: { tokens: 1_100_000, usd: 0 },
      standard: { tokens: 1_100_000, usd: 3 },
      fast: { tokens: 0, usd: 0 },
    },
  });
  expect(summarizeEconomy([{ ...sonnet, usd: 99 }])).toMatchObject({ savedUsd: 0, savedPct: 0 });
  expect(summarizeEconomy([])).toMatchObject({ savedPct: 0, byAdapter: {} });
});
