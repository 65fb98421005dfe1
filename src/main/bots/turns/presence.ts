import type { BotPresence } from '@halvek/shared/domain/bot/bot';

/** A bot can owe several answers at once: the person's in one thread, and those of peers. */
interface Duties {
  awaitsApproval: boolean;
  waitsForPeer: boolean;
  /** The peer whose request came first. */
  servingBotId: string | null;
  hasRun: boolean;
  lastTurnFailed: boolean;
}

export interface Presence {
  presence: BotPresence;
  servingBotId: string | null;
}

export const IDLE: Presence = { presence: 'idle', servingBotId: null };

/** What the person must act on comes first. */
export const presenceOf = ({
  awaitsApproval,
  waitsForPeer,
  servingBotId,
  hasRun,
  lastTurnFailed,
}: Duties): Presence => {
  if (awaitsApproval) return { ...IDLE, presence: 'waiting_for_approval' };
  if (waitsForPeer) return { ...IDLE, presence: 'waiting_for_peer' };
  if (servingBotId !== null || hasRun) return { presence: 'working', servingBotId };
  return lastTurnFailed ? { ...IDLE, presence: 'error' } : IDLE;
};
