import { BotGuards, defaultBotGuards } from '@halvek/shared/domain/bot/guards';

/** A shorter one is taken for a mistake. */
const MIN_INACTIVITY_MS = 100;

/** The limits in force. `EVU_BOTS_INACTIVITY_MS` sets how long a turn may be silent; what is no such time is ignored. */
export const botGuardsFromEnv = (environment: NodeJS.ProcessEnv = process.env): BotGuards => {
  const defaults = defaultBotGuards();
  const inactivity = Number(environment.EVU_BOTS_INACTIVITY_MS);
  if (!Number.isFinite(inactivity) || inactivity < MIN_INACTIVITY_MS) return defaults;
  const ttlMs = Math.round(inactivity);
  return BotGuards.parse({ ...defaults, ttlMs, maxTtlMs: Math.max(defaults.maxTtlMs, ttlMs) });
};
