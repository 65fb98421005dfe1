/** The home screen's savings: what was spent against what the same tokens had cost on one frontier model. */
import { own, roundHalfUp } from '../values.ts';
import type { AdapterId } from './adapter.ts';
import { findModelOption, type ModelTier } from './modelCatalog.ts';
import { baseModelEntry, computeUsd, type TokenCounts } from './pricing.ts';

export const BASELINE_FRONTIER_MODEL = 'claude-fable-5-1';
export const FALLBACK_TIER: ModelTier = 'standard';

/** Wins over the catalogue's tier. */
export const MODEL_TIER: Readonly<Record<string, ModelTier>> = {
  'claude-fable-5-1': 'frontier',
  'claude-fable-5': 'frontier',
  'claude-opus-5-5': 'frontier',
  'claude-opus-5': 'frontier',
  'claude-opus-4-8': 'frontier',
  'gpt-6-astra': 'frontier',
  'gpt-5.6-sol': 'frontier',
  'gpt-5.6-terra': 'frontier',
  'gemini-3.1-pro-preview': 'frontier',
  'gemini-3-pro': 'frontier',
  'grok-4.7': 'frontier',
  'grok-4.6': 'frontier',
  'claude-sonnet-5': 'standard',
  'gpt-6-sol': 'standard',
  'gpt-5.6-luna': 'standard',
  'grok-4.5': 'standard',
  auto: 'standard',
  'claude-haiku-5-5': 'fast',
  'claude-haiku-4-5': 'fast',
  'gpt-6-luna': 'fast',
  'gemini-3.8-flash': 'fast',
  'gemini-3.5-flash-lite': 'fast',
  'gemini-3-flash': 'fast',
  'composer-2.5': 'fast',
  shell: 'fast',
  browser: 'fast',
  '<synthetic>': 'fast',
};

export const tierFor = (model: string): ModelTier =>
  own(MODEL_TIER, model) ?? findModelOption(model)?.tier ?? baseModelEntry(MODEL_TIER, model) ?? FALLBACK_TIER;

/** What one pane spent. */
export interface EconomyInput extends TokenCounts {
  adapter: AdapterId;
  model: string;
  usd: number;
}

export interface EconomyBucket {
  tokens: number;
  usd: number;
}

export interface EconomySummary {
  totalTokens: number;
  actualUsd: number;
  baselineUsd: number;
  savedUsd: number; // never below 0
  savedPct: number; // one decimal
  byAdapter: Partial<Record<AdapterId, EconomyBucket>>;
  byTier: Record<ModelTier, EconomyBucket>;
}

export const emptyBucket = (): EconomyBucket => ({ tokens: 0, usd: 0 });

export const summarizeEconomy = (inputs: readonly EconomyInput[]): EconomySummary => {
  const total = emptyBucket();
  const byAdapter: EconomySummary['byAdapter'] = {};
  const byTier = { frontier: emptyBucket(), standard: emptyBucket(), fast: emptyBucket() };
  let baselineUsd = 0;
  for (const input of inputs) {
    const tokens = input.inputTokens + input.outputTokens + input.cacheRead + input.cacheWrite;
    for (const bucket of [total, (byAdapter[input.adapter] ??= emptyBucket()), byTier[tierFor(input.model)]]) {
      bucket.tokens += tokens;
      bucket.usd += input.usd;
    }
    baselineUsd += computeUsd(BASELINE_FRONTIER_MODEL, input);
  }
  const savedUsd = Math.max(0, baselineUsd - total.usd);
  return {
    totalTokens: total.tokens,
    actualUsd: total.usd,
    baselineUsd,
    savedUsd,
    savedPct: baselineUsd > 0 ? roundHalfUp((savedUsd / baselineUsd) * 100, 1) : 0,
    byAdapter,
    byTier,
  };
};

/** "999", "12k", "1.3M", "13M". */
export const formatTokens = (n: number): string => {
  if (n >= 10_000_000) return `${roundHalfUp(n / 1_000_000, 0)}M`;
  if (n >= 1_000_000) return `${roundHalfUp(n / 1_000_000, 1).toFixed(1)}M`;
  return n >= 1000 ? `${roundHalfUp(n / 1000, 0)}k` : String(n);
};
