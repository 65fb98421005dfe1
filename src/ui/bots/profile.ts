/** What is said of a bot in lists and heads. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { Presence } from './store/bots.ts';

export const botRole = ({ delegation }: Bot): 'coordinator' | 'specialist' | null =>
  delegation.canDelegate ? 'coordinator' : delegation.delegable ? 'specialist' : null;

export const botSpecialty = (bot: Pick<Bot, 'capability' | 'description'>): string =>
  bot.capability.summary.trim() || bot.description.trim();

/** The bots that this one may turn to, also where the person would be asked first, or has said "never". */
export const askablePeers = ({ id, delegation: { canDelegate, allowTo } }: Bot, bots: readonly Bot[]): Bot[] =>
  bots.filter(
    (peer) =>
      canDelegate && peer.id !== id && peer.delegation.delegable && (allowTo === 'any' || allowTo.includes(peer.id)),
  );

export const helpingBotId = (record: Presence | undefined): string | null =>
  record?.presence === 'working' ? record.servingBotId : null;

const DOTS = {
  idle: null,
  working: 'thinking',
  waiting_for_peer: 'tool_use',
  waiting_for_approval: 'waiting_for_input',
  error: 'error',
} as const;

export const presenceDot = (record: Presence | undefined): PaneStatus | null =>
  helpingBotId(record) ? 'tool_use' : DOTS[record?.presence ?? 'idle'];
