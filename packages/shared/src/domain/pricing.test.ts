import { expect, test } from 'vitest';
import { computeUsd, FALLBACK, formatUsd, hasKnownPrice, priceFor, PRICING } from './pricing.ts';

test.each([
  ['claude-opus-5-5-20260301', 'claude-opus-5-5', true],
  ['claude-sonnet-5@20260101', 'claude-sonnet-5', true],
  ['flash-lite-001', 'flash-lite', true],
  ['gemini-3.1-pro-preview-customtools', 'gemini-3.1-pro-preview', true],
  ['claude-opus-5-9', 'opus', false], // a new version, which is no "claude-opus-5"
  ['gemini-4-flash-lite', 'flash-lite', false],
  ['claude-next-5x', null, false],
  ['auto', null, false],
  ['constructor', null, false],
  ['', null, false],
])('the price of "%s" is that of %s', (model, priced, isKnown) => {
  expect(priceFor(model)).toBe(priced ? PRICING[priced] : FALLBACK);
  expect(hasKnownPrice(model)).toBe(isKnown);
});

test.each([
  ['claude-sonnet-5', [1234, 567, 0, 0], 0.0081],
  ['claude-sonnet-5', [75, 0, 0, 0], 0.0002], // exactly half
  ['gpt-5.6-luna', [142, 3591, 10_620, 0], 0.0046],
  ['claude-opus-5-5', [0, 0, 0, 1_000_000], 5],
  ['nobody-knows', [1_000_000, 0, 0, 0], 2],
  ['evu-core', [1_000_000, 1_000_000, 1_000_000, 1_000_000], 0],
] as const)('%s with %j tokens costs %d', (model, [inputTokens, outputTokens, cacheRead, cacheWrite], usd) => {
  expect(computeUsd(model, { inputTokens, outputTokens, cacheRead, cacheWrite })).toBe(usd);
});

test('the faster tier costs twice as much', () => {
  const counts = { inputTokens: 1000, outputTokens: 100, cacheRead: 2000, cacheWrite: 0 };
  expect(computeUsd('gpt-6-sol', counts)).toBe(0.0034);
  expect(computeUsd('gpt-6-sol', { ...counts, isFast: true })).toBe(0.0068);
});

test.each([
  [0, '$0.00'],
  [0.0081, '$0.0081'],
  [0.01, '$0.01'],
  [1.005, '$1.01'],
  [1234.5, '$1234.50'],
])('%d is written %s', (usd, text) => {
  expect(formatUsd(usd)).toBe(text);
});
