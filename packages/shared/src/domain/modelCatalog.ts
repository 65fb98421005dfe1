import { z } from 'zod';
import { own } from '../values.ts';
import { AdapterId } from './adapter.ts';

/** One model that an agent CLI can run. */
export const ModelOptionSchema = z.object({
  id: z.string().min(1), // handed to the CLI; unique across all adapters
  label: z.string(),
  adapter: AdapterId,
  tier: z.enum(['frontier', 'standard', 'fast']),
  cost: z.enum(['high', 'medium', 'low']),
  bestFor: z.string(),
  contextWindow: z.int().positive().optional(), // tokens
  discovered: z.boolean().optional(), // reported by a CLI, and in neither table below
});
export type ModelOption = z.infer<typeof ModelOptionSchema>;
export type ModelTier = ModelOption['tier'];

/** Context windows that the gateway of our own agent publishes: tokens by model id. */
export type PublishedWindows = Readonly<Record<string, number>>;

const HARDEST = 'hardest reasoning: architecture, tricky bugs, multi-file design';
const REVIEW = 'deep review and QA, careful verification';
const EVERYDAY = 'everyday implementation, UI work, tests';
const REFACTORS = 'everyday implementation, refactors, tests';
const BOILERPLATE = 'small mechanical edits, boilerplate';
const SMALL_EDITS = 'small mechanical edits, docs, boilerplate';
const BROAD = 'broad reasoning, long context';
const DOCS = 'docs, manifests, mechanical edits';
const CHEAPER = 'hard reasoning and multi-file changes at a lower price than other frontier models';
const ROUTED = 'everyday implementation, Cursor picks the model per request';
const LOW_LATENCY = 'fast agentic coding when latency matters more than price';

const row = (
  adapter: AdapterId,
  id: string,
  label: string,
  tier: ModelTier,
  cost: ModelOption['cost'],
  bestFor: string,
  contextWindow?: number,
): ModelOption => ({ id, label, adapter, tier, cost, bestFor, ...(contextWindow && { contextWindow }) });

/**
 * The curated models in display order. Codex, Grok and Cursor list the account's own models, so their rows serve until
 * discovery has answered. Gemini's "auto" alias is left out: that id is Cursor's.
 */
export const MODEL_OPTIONS: readonly ModelOption[] = [
  row('claude', 'fable', 'Fable', 'frontier', 'high', HARDEST),
  row('claude', 'opus', 'Opus', 'frontier', 'high', REVIEW),
  row('claude', 'sonnet', 'Sonnet', 'standard', 'medium', EVERYDAY),
  row('claude', 'haiku', 'Haiku', 'fast', 'low', BOILERPLATE),
  row('codex', 'gpt-6-astra', 'GPT-6 Astra', 'frontier', 'high', HARDEST),
  row('codex', 'gpt-6-sol', 'GPT-6 Sol', 'standard', 'medium', EVERYDAY),
  row('codex', 'gpt-6-luna', 'GPT-6 Luna', 'fast', 'low', SMALL_EDITS),
  row('gemini', 'pro', 'Gemini Pro', 'frontier', 'medium', BROAD),
  row('gemini', 'flash', 'Gemini Flash', 'fast', 'low', DOCS),
  row('gemini', 'flash-lite', 'Gemini Flash-Lite', 'fast', 'low', 'cheapest mechanical edits and lookups'),
  row('grok', 'grok-4.7', 'Grok 4.7', 'frontier', 'medium', CHEAPER),
  row('grok', 'grok-4.6', 'Grok 4.6', 'standard', 'medium', REFACTORS),
  row('cursor', 'auto', 'Cursor Auto', 'standard', 'medium', ROUTED),
  row('cursor', 'composer-2.5', 'Composer 2.5', 'fast', 'low', 'fast agentic coding, mechanical edits, docs'),
  row('cursor', 'composer-2.5-fast', 'Composer 2.5 Fast', 'fast', 'medium', LOW_LATENCY),
  row('evu', 'evu-max', 'Evu Max', 'frontier', 'medium', 'hardest reasoning, billed in credits', 500_000),
  row('evu', 'evu-core', 'Evu Core', 'standard', 'low', 'everyday implementation, billed in credits', 1_000_000),
];

/** Older ids that stored records may name: no longer offered, but they keep their label, adapter and tier. */
export const LEGACY_MODEL_OPTIONS: readonly ModelOption[] = [
  row('claude', 'claude-fable-5', 'Fable 5', 'frontier', 'high', HARDEST),
  row('claude', 'claude-opus-5', 'Opus 5', 'frontier', 'high', REVIEW),
  row('claude', 'claude-sonnet-5', 'Sonnet 5', 'standard', 'medium', EVERYDAY),
  row('claude', 'claude-haiku-4-5', 'Haiku 4.5', 'fast', 'low', BOILERPLATE),
  row('codex', 'gpt-5.6-terra', 'GPT-5.6 Terra', 'frontier', 'high', HARDEST),
  row('codex', 'gpt-5.6-luna', 'GPT-5.6 Luna', 'standard', 'medium', EVERYDAY),
  row('gemini', 'gemini-3-pro', 'Gemini 3 Pro', 'frontier', 'high', BROAD),
  row('gemini', 'gemini-3-flash', 'Gemini 3 Flash', 'fast', 'low', DOCS),
  row('grok', 'grok-4.5', 'Grok 4.5', 'standard', 'medium', REFACTORS),
];

/** The share of a model's context window that a pane may fill. */
export const PANE_CONTEXT_WINDOW_FRACTION = 0.45;
/** What our own agent CLI runs when nobody chose a model: the maestro, and a new pane. */
export const EVU_MAESTRO_MODEL = 'evu-core';
export const EVU_PANE_MODEL = 'evu-core';

let discoveredByAdapter = new Map<AdapterId, readonly ModelOption[]>();
let liveCache: readonly ModelOption[] | null = null;

/** Replaces every discovered list. A list takes the place of its adapter's curated rows; an empty one changes nothing. */
export const setDiscoveredModels = (
  next: Readonly<Partial<Record<AdapterId, readonly ModelOption[] | null>>>,
): void => {
  const entries = Object.entries(next) as [AdapterId, readonly ModelOption[] | null | undefined][];
  discoveredByAdapter = new Map(
    entries.flatMap(([adapter, models]) =>
      models?.length ? [[adapter, models.map((model) => ({ ...model, adapter }))]] : [],
    ),
  );
  liveCache = null;
};

/** The models on offer now. The list is shared and built once for each discovery: never change it. */
export const modelOptions = (): readonly ModelOption[] => (liveCache ??= buildCatalogue());

const buildCatalogue = () => {
  const adapters = new Set([...MODEL_OPTIONS.map((model) => model.adapter), ...discoveredByAdapter.keys()]);
  return [...adapters].flatMap(
    (adapter) => discoveredByAdapter.get(adapter) ?? MODEL_OPTIONS.filter((model) => model.adapter === adapter),
  );
};

export const findModelOption = (id: string | null | undefined): ModelOption | undefined => {
  if (!id) return undefined;
  const hasId = (model: ModelOption) => model.id === id;
  return modelOptions().find(hasId) ?? MODEL_OPTIONS.find(hasId) ?? LEGACY_MODEL_OPTIONS.find(hasId);
};

export const isModelOption = (id: string | null | undefined): boolean => findModelOption(id) !== undefined;

/** A published window wins: the model behind an alias of our gateway can change without a new release of this table. */
export const modelContextWindow = (model: string | null, published: PublishedWindows = {}): number | null =>
  (model ? own(published, model) : undefined) ?? findModelOption(model)?.contextWindow ?? null;

/** How many context tokens a pane may carry: the setting, or more where the model's window allows it. */
export const paneContextLimitFor = (
  model: string | null,
  setting: number | null,
  published: PublishedWindows = {},
): number | null => {
  if (setting === null) return null;
  const window = modelContextWindow(model, published);
  return window === null ? setting : Math.max(setting, Math.round(window * PANE_CONTEXT_WINDOW_FRACTION));
};

export const availableModelOptions = (): readonly ModelOption[] => modelOptions();
export const servableModelOption = (id: string | null | undefined): ModelOption | undefined => findModelOption(id);

export const modelsForAdapter = (adapter: AdapterId): ModelOption[] =>
  modelOptions().filter((model) => model.adapter === adapter);

export const defaultModelForAdapter = (adapter: AdapterId): string | null => modelsForAdapter(adapter)[0]?.id ?? null;

/** A picker's list, with the models that a stored record names though the live catalogue no longer lists them. */
export const withSavedModels = (
  live: readonly ModelOption[],
  saved: readonly (string | null | undefined)[],
): readonly ModelOption[] => {
  const listed = new Set(live.map((model) => model.id));
  const extra = [...new Set(saved)].flatMap((id) => (id && !listed.has(id) ? (findModelOption(id) ?? []) : []));
  return extra.length ? [...live, ...extra] : live;
};
