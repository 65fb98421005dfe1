import type { BotUsage } from '@halvek/shared/domain/bot/conversation';
import type { BotAdapter } from '@halvek/shared/domain/bot/model';
import { computeUsd, formatUsd } from '@halvek/shared/domain/pricing';
import type { Spent } from '../../cli/headless/turn.ts';

export const labelled = (usage: Omit<BotUsage, 'costLabel'>): BotUsage => {
  const { credits, usd } = usage;
  const cost = credits ? `${Math.round(credits)} credits` : usd > 0 && formatUsd(usd);
  return { ...usage, costLabel: cost ? `≈ ${cost}` : '' };
};

/** Our own CLI counts in credits. The others cost what they say, or else what their tokens are worth. */
export const botUsage = (model: string, adapter: BotAdapter, { tokens, costUsd, credits = 0 }: Spent): BotUsage => {
  const { input: inputTokens, output: outputTokens, ...cached } = tokens;
  const counts = { inputTokens, outputTokens, ...cached };
  const cost = adapter === 'evu' ? { usd: 0, credits } : { usd: costUsd ?? computeUsd(model, counts) };
  return labelled({ ...counts, ...cost });
};

export const addBotUsage = (a: BotUsage | null, b: BotUsage): BotUsage => {
  if (!a) return b;
  const hasCredits = a.credits !== undefined || b.credits !== undefined;
  return labelled({
    inputTokens: a.inputTokens + b.inputTokens,
    outputTokens: a.outputTokens + b.outputTokens,
    cacheRead: a.cacheRead + b.cacheRead,
    cacheWrite: a.cacheWrite + b.cacheWrite,
    usd: a.usd + b.usd,
    ...(hasCredits && { credits: (a.credits ?? 0) + (b.credits ?? 0) }),
  });
};
