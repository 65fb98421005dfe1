/** What panes spent, by provider and by kind of model, and how much context they carry. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import {
  type EconomyBucket,
  type EconomyInput,
  type EconomySummary,
  summarizeEconomy,
} from '@halvek/shared/domain/economy';
import type { ModelTier } from '@halvek/shared/domain/modelCatalog';
import type { ClosedPanes, Pane } from '@halvek/shared/domain/pane';

export const TIER_ORDER: readonly ModelTier[] = ['frontier', 'standard', 'fast'];
export const TIER_COLOR: Readonly<Record<ModelTier, string>> = {
  frontier: 'var(--accent)',
  standard: 'var(--color-muted)',
  fast: 'var(--color-faint)',
};
export const ADAPTER_ORDER: readonly AdapterId[] = [
  'claude',
  'codex',
  'gemini',
  'grok',
  'cursor',
  'evu',
  'shell',
  'browser',
];
export const ADAPTER_COLOR: Readonly<Record<AdapterId, string>> = {
  claude: 'var(--color-agent-claude)',
  codex: 'var(--color-agent-codex)',
  gemini: 'var(--color-agent-gemini)',
  grok: 'var(--color-agent-grok)',
  cursor: 'var(--color-agent-cursor)',
  shell: 'var(--color-agent-shell)',
  evu: 'var(--color-agent-evu)',
  browser: 'var(--color-faint)',
};

/** A pane, or what closed ones have used. */
export type PaneUsage = ClosedPanes & { closedAt?: Pane['closedAt'] };

/** The panes that have spent something. */
export const economyInputs = (panes: readonly PaneUsage[]): EconomyInput[] =>
  panes
    .filter(({ metrics }) => metrics.usd > 0 || metrics.inputTokens > 0)
    .map(({ adapter, model, metrics: { inputTokens, outputTokens, cacheRead, cacheWrite, usd } }) => ({
      adapter,
      model,
      inputTokens,
      outputTokens,
      cacheRead,
      cacheWrite,
      usd,
    }));

export const summarize = (panes: readonly PaneUsage[]): EconomySummary => summarizeEconomy(economyInputs(panes));

/** A row for every key, also for those that the record lacks. */
export const bucketList = <K extends string>(
  record: Partial<Record<K, EconomyBucket>> | undefined,
  order: readonly K[],
): (EconomyBucket & { key: K })[] =>
  order.map((key) => ({ key, tokens: record?.[key]?.tokens ?? 0, usd: record?.[key]?.usd ?? 0 }));

export interface ContextBucket {
  panes: number;
  requests: number;
  ctxWeighted: number; // last context × requests, summed over the panes
  peak: number;
  live: number; // the context of the panes that are still open
}

export const emptyContextBucket = (): ContextBucket => ({ panes: 0, requests: 0, ctxWeighted: 0, peak: 0, live: 0 });

export const avgContext = ({ ctxWeighted, requests }: ContextBucket): number =>
  requests > 0 ? Math.round(ctxWeighted / requests) : 0;
