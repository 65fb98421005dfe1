import type { Bot, BotCreateInput, BotUpdateInput } from '@halvek/shared/domain/bot/bot';
import type { BotConversation, BotMessage, BotMessageAttachment } from '@halvek/shared/domain/bot/conversation';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import type { BotDelegationGrant, BotEdgeMode, BotGrantMode } from '@halvek/shared/domain/bot/grant';
import type { BotGuards } from '@halvek/shared/domain/bot/guards';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import type { z } from 'zod';
import type { StateContext } from '../core/context.ts';
import type { BotMessageRepository } from '../core/repository.ts';
import { botConversations } from './conversations.ts';
import { botDelegations } from './delegations.ts';
import { botEdges } from './edges.ts';
import { botGuardsFromEnv } from './guards.ts';
import { botRoster } from './roster.ts';
import { botSchedules } from './schedules.ts';

/**
 * The bots, what they said and whom they may ask. These operations keep records; runs and timers belong to the services
 * that call them. What names a missing bot or conversation fails with a `BotError`, and has changed nothing then.
 */
export interface Bots extends BotRoster, BotEdges, BotConversations, BotDelegations, BotSchedules {
  /** Read from the environment each time. */
  botGuards(): BotGuards;
  /** Shows the bots and their grants, and has them saved. */
  pushBots(): void;
  /** Tells the UI what happens in a run. Nothing of it is kept. */
  pushBotEvent(event: BotEvent): void;
}

export interface BotRoster {
  listBots(): Bot[];
  getBot(botId: string): Bot | null;
  requireBot(botId: string): Bot;
  createBot(input: z.input<typeof BotCreateInput>): Bot;
  /** A sub-record in the patch replaces the old one whole. */
  updateBot(botId: string, patch: BotUpdateInput): Bot;
  /** Deletes its conversations, schedules and edges, too. What others asked of it stays in their conversations. */
  deleteBot(botId: string): { botId: string; conversations: number; messages: number; grants: number };
}

/** Who may ask whom; `effectiveBotEdge` tells what is in force. */
export interface BotEdges {
  botGrant(fromBotId: string, toBotId: string): BotDelegationGrant | null;
  upsertBotGrant(fromBotId: string, toBotId: string, mode: BotGrantMode): BotDelegationGrant;
  /** null for "ask", which the caller's own list holds. */
  setBotEdge(fromBotId: string, toBotId: string, mode: BotEdgeMode): BotDelegationGrant | null;
  /** From now on the caller's rule for other peers holds. False: there was no edge. */
  revokeBotGrant(fromBotId: string, toBotId: string): boolean;
}

/** Headers lie in the snapshot, the newest first; messages are written to the file at once and read a page at a time. */
export interface BotConversations {
  listBotConversations(botId?: string): BotConversation[];
  getBotConversation(conversationId: string): BotConversation | null;
  createBotConversation(botId: string, title?: string): BotConversation;
  deleteBotConversation(conversationId: string): { conversationId: string; messages: number };
  /** Keeps the conversation itself: the bots screen stays on it. */
  clearBotConversation(conversationId: string): { conversation: BotConversation; messages: number };
  /** Those of the message that is being written. Once it is appended, they are its own. */
  setDraftAttachments(conversationId: string, attachments: BotMessageAttachment[]): void;
  listBotMessages: BotMessageRepository['listBotMessages'];
  /** For finished messages; their parts on the way are events. */
  appendBotMessage(message: BotMessage): BotMessage;
  updateBotMessage(message: BotMessage): BotMessage;
}

export interface BotDelegations {
  getBotDelegation(delegationId: string): BotDelegation | null;
  listBotDelegations(filter?: { conversationId?: string; rootMessageId?: string }): BotDelegation[];
  /** `quiet`: saved, but the page is not sent the whole list again. */
  upsertBotDelegation(delegation: BotDelegation, options?: { quiet?: boolean }): BotDelegation;
}

/** The scheduler announces its changes itself. */
export interface BotSchedules {
  listBotSchedules(botId?: string): BotSchedule[];
  getBotSchedule(scheduleId: string): BotSchedule | null;
  upsertBotSchedule(schedule: BotSchedule): BotSchedule;
  /** Removes the schedule with what it has learnt. null: there is no such schedule. */
  removeBotSchedule(scheduleId: string): BotSchedule | null;
}

export const createBots = (ctx: StateContext<'botHarnesses' | 'botJourneys' | 'botMessages' | 'bots'>): Bots => ({
  botGuards: () => botGuardsFromEnv(),
  pushBots: () => ctx.store.changed({ show: ['bots', 'botGrants'], save: { bots: 'all' } }),
  pushBotEvent: (event) => ctx.store.push('bots:event', event),
  ...botRoster(ctx),
  ...botEdges(ctx),
  ...botConversations(ctx),
  ...botDelegations(ctx),
  ...botSchedules(ctx),
});
