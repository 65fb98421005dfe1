/** What tokens cost, in US dollars, and how amounts are written. */
import { own, roundHalfUp } from '../values.ts';

/** US dollars per million tokens. */
interface ModelPrice {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

export interface TokenCounts {
  inputTokens: number;
  outputTokens: number;
  cacheRead: number;
  cacheWrite: number;
  /** Asked for at the vendor's faster tier. */
  isFast?: boolean;
}

/** OpenAI's "Fast", which Codex asks for by itself with some models. */
const FAST_FACTOR = 2;

/**
 * Rates by model id, of the band with a short context where a vendor has several. Each version needs a row of its own.
 * Cursor's "auto" has none: it charges whatever model it routed to.
 */
export const PRICING: Readonly<Record<string, ModelPrice>> = {
  'claude-fable-5-2': { input: 8, output: 40, cacheRead: 0.2, cacheWrite: 10 },
  'claude-fable-5-1': { input: 10, output: 50, cacheRead: 0.25, cacheWrite: 12.5 },
  'claude-fable-5': { input: 10, output: 50, cacheRead: 1, cacheWrite: 12.5 },
  'claude-opus-5-6': { input: 4, output: 20, cacheRead: 0.2, cacheWrite: 5 },
  'claude-opus-5-5': { input: 4, output: 20, cacheRead: 0.2, cacheWrite: 5 },
  'claude-opus-5': { input: 5, output: 25, cacheRead: 0.5, cacheWrite: 6.25 },
  'claude-sonnet-5-6': { input: 2, output: 10, cacheRead: 0.1, cacheWrite: 2.5 },
  'claude-sonnet-5-5': { input: 2, output: 10, cacheRead: 0.1, cacheWrite: 2.5 },
  'claude-sonnet-5': { input: 2, output: 10, cacheRead: 0.2, cacheWrite: 2.5 },
  'claude-haiku-5-5': { input: 0.1, output: 0.5, cacheRead: 0.01, cacheWrite: 0.125 },
  'claude-haiku-4-5': { input: 1, output: 5, cacheRead: 0.1, cacheWrite: 1.25 },
  'claude-opus-4-8': { input: 5, output: 25, cacheRead: 0.5, cacheWrite: 6.25 },
  // The aliases carry the rate of the model that each resolves to at present.
  fable: { input: 8, output: 40, cacheRead: 0.2, cacheWrite: 10 },
  opus: { input: 4, output: 20, cacheRead: 0.2, cacheWrite: 5 },
  sonnet: { input: 2, output: 10, cacheRead: 0.1, cacheWrite: 2.5 },
  haiku: { input: 0.1, output: 0.5, cacheRead: 0.01, cacheWrite: 0.125 },
  // Answers that a CLI makes up itself, on an aborted turn for example.
  '<synthetic>': { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  'gpt-6.1-sol': { input: 2, output: 10, cacheRead: 0.1, cacheWrite: 2.5 },
  'gpt-6-astra': { input: 10, output: 50, cacheRead: 1, cacheWrite: 12.5 },
  'gpt-6-sol': { input: 2, output: 10, cacheRead: 0.2, cacheWrite: 2.5 },
  'gpt-6-luna': { input: 0.1, output: 0.5, cacheRead: 0.01, cacheWrite: 0.125 },
  'gpt-5.6-sol': { input: 4, output: 20, cacheRead: 0.4, cacheWrite: 5 },
  'gpt-5.6-terra': { input: 2, output: 12, cacheRead: 0.2, cacheWrite: 2.5 },
  'gpt-5.6-luna': { input: 0.2, output: 1.2, cacheRead: 0.02, cacheWrite: 0.25 },
  'gemini-3.1-pro-preview': { input: 2, output: 12, cacheRead: 0.2, cacheWrite: 0 },
  'gemini-3.8-flash': { input: 0.75, output: 3.75, cacheRead: 0.075, cacheWrite: 0 },
  'gemini-3.5-flash-lite': { input: 0.3, output: 2.5, cacheRead: 0.03, cacheWrite: 0 },
  pro: { input: 2, output: 12, cacheRead: 0.2, cacheWrite: 0 },
  flash: { input: 0.75, output: 3.75, cacheRead: 0.075, cacheWrite: 0 },
  'flash-lite': { input: 0.3, output: 2.5, cacheRead: 0.03, cacheWrite: 0 },
  'gemini-3-pro': { input: 1.25, output: 10, cacheRead: 0.3125, cacheWrite: 0 },
  'gemini-3-flash': { input: 0.5, output: 2, cacheRead: 0.05, cacheWrite: 0 },
  'grok-4.7': { input: 2, output: 6, cacheRead: 0.5, cacheWrite: 0 },
  'grok-4.6': { input: 2, output: 6, cacheRead: 0.5, cacheWrite: 0 },
  'grok-4.5': { input: 2, output: 6, cacheRead: 0.3, cacheWrite: 0 },
  'composer-2.5': { input: 0.5, output: 2.5, cacheRead: 0.2, cacheWrite: 0 },
  'composer-2.5-fast': { input: 3, output: 15, cacheRead: 0.3, cacheWrite: 0 },
  // No model behind these, and our own agent is billed in credits: an invented dollar amount would be wrong.
  shell: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  browser: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  'evu-max': { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  'evu-core': { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
};

/** The price of a model of which the table knows nothing. */
export const FALLBACK: ModelPrice = { input: 2, output: 10, cacheRead: 0.2, cacheWrite: 2.5 };

/** The longest id that `model` extends by "-" or "@", as dated ids do. */
const baseIdIn = (table: object, model: string): string | undefined =>
  Object.keys(table)
    .filter((id) => model.startsWith(`${id}-`) || model.startsWith(`${id}@`))
    .toSorted((a, b) => b.length - a.length)[0];

export const baseModelEntry = <T>(table: Readonly<Record<string, T>>, model: string): T | undefined => {
  const id = baseIdIn(table, model);
  return id === undefined ? undefined : table[id];
};

/** What makes "claude-opus-5-6" another model than "claude-opus-5". Dates and builds have more digits. */
const NEXT_VERSION = /^-\d{1,2}(?!\d)/;

const knownPrice = (model: string): ModelPrice | undefined => {
  const id = own(PRICING, model) ? model : baseIdIn(PRICING, model);
  return id === undefined || NEXT_VERSION.test(model.slice(id.length)) ? undefined : PRICING[id];
};

/** A new version most likely costs what its family costs at present, for which the aliases stand. */
const familyPrice = (model: string): ModelPrice | undefined => {
  const [alias] = Object.keys(PRICING)
    .filter((id) => !/\d/.test(id) && `-${model}-`.includes(`-${id}-`))
    .toSorted((a, b) => b.length - a.length);
  return alias === undefined ? undefined : PRICING[alias];
};

export const priceFor = (model: string): ModelPrice => knownPrice(model) ?? familyPrice(model) ?? FALLBACK;

/** Whether the table has the model's own price. Any other is an estimate, and marked as one. */
export const hasKnownPrice = (model: string): boolean => knownPrice(model) !== undefined;

/** Not rounded, so that many small requests add up. */
export const exactUsd = (model: string, counts: TokenCounts): number => {
  const price = priceFor(model);
  const perMillion =
    counts.inputTokens * price.input +
    counts.outputTokens * price.output +
    counts.cacheRead * price.cacheRead +
    counts.cacheWrite * price.cacheWrite;
  return (perMillion / 1_000_000) * (counts.isFast ? FAST_FACTOR : 1);
};

export const computeUsd = (model: string, counts: TokenCounts): number => roundHalfUp(exactUsd(model, counts), 4);

/** "$1.50"; amounts below a cent get four decimals. */
export const formatUsd = (usd: number): string => {
  const digits = usd !== 0 && usd < 0.01 ? 4 : 2;
  return `$${roundHalfUp(usd, digits).toFixed(digits)}`;
};
