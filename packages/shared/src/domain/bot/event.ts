import { z } from 'zod';
import { count, epochMs, text, whole } from '../../schema.ts';
import { TeachRecordingStatus } from '../teach/step.ts';
import { BotAnswerCard, MAX_ANSWER_CARDS } from './answerCard.ts';
import { BotPresence, MAX_BOT_ERROR_MESSAGE, MAX_BOT_MESSAGE } from './bot.ts';
import { BotMessage, BotMessageImage, BotMessageStatus, BotUsage } from './conversation.ts';
import { BotDelegation } from './delegation.ts';
import { BotSchedule } from './schedule.ts';

/**
 * Every live event of every bot. Events are pushed as their writer built them and never parsed, so a field with a
 * default may be missing: readers write `?? null`.
 */
export const BotEvent = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('run.started'),
    conversationId: z.string(),
    botId: z.string(),
    runId: z.string(), // the id of the user message that started it
    at: epochMs(),
  }),
  z.object({
    type: z.literal('run.finished'),
    conversationId: z.string(),
    botId: z.string(),
    runId: z.string(),
    status: z.enum(['complete', 'canceled', 'error']),
    usage: whole(BotUsage).nullable().default(null), // with all delegations beneath
    delegationIds: z.array(z.string()).max(32).default([]),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('run.activity'),
    conversationId: z.string(),
    runId: z.string(),
    botId: z.string(),
    tool: text(64), // its name alone, nothing that a page or peer wrote; empty while the provider is busy
    retryAfterSec: z.number().min(0).nullable().optional(), // then: when it is asked again, if that is known
    isQueued: z.boolean().optional(), // it has not begun: the bot, or all that may run at a time, still answer others
    at: epochMs(),
  }),
  z.object({
    type: z.literal('desktop.activity'),
    conversationId: z.string(),
    runId: z.string(),
    botId: z.string(),
    action: z.enum(['screenshot', 'windows', 'elements', 'activate', 'click', 'move', 'type', 'key', 'scroll', 'step']),
    target: text(80), // "window #2", "412,300", "12 chars": never a title or typed text
    via: z.enum(['ovix', 'model']), // who decided it
    ok: z.boolean(),
    ovix: text(40).nullable().default(null),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('message.appended'),
    conversationId: z.string(),
    message: whole(BotMessage),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('message.delta'),
    conversationId: z.string(),
    messageId: z.string(),
    text: text(MAX_BOT_MESSAGE), // to append
    at: epochMs(),
  }),
  z.object({
    type: z.literal('message.updated'),
    conversationId: z.string(),
    messageId: z.string(),
    status: BotMessageStatus,
    usage: whole(BotUsage).nullable().default(null),
    errorCode: z.string().nullable().default(null),
    errorMessage: z.string().optional(),
    retryAfterSec: count().nullable().default(null),
    images: z.array(whole(BotMessageImage)).max(4).optional(),
    cards: z.array(whole(BotAnswerCard)).max(MAX_ANSWER_CARDS).optional(),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('directory.searched'),
    conversationId: z.string(),
    runId: z.string(),
    botId: z.string(), // the bot that searched
    query: text(280),
    matches: z
      .array(z.object({ botId: z.string(), name: z.string() }))
      .max(8)
      .default([]),
    declined: z
      .array(z.object({ botId: z.string(), name: z.string() }))
      .max(8)
      .default([]), // they fit, but the person does not let them be asked
    at: epochMs(),
  }),
  z.object({
    type: z.enum(['delegation.started', 'delegation.updated', 'delegation.finished']),
    conversationId: z.string(), // the thread that shows the card
    delegation: whole(BotDelegation),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('delegation.progress'),
    conversationId: z.string(),
    delegationId: z.string(),
    line: text(200),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('bot.presence'),
    botId: z.string(),
    presence: BotPresence,
    servingBotId: z.string().nullable().default(null), // the peer it works for, never one that it waits for
    at: epochMs(),
  }),
  z.object({ type: z.literal('schedule.updated'), schedule: whole(BotSchedule), at: epochMs() }),
  z.object({ type: z.literal('schedule.deleted'), scheduleId: z.string(), botId: z.string(), at: epochMs() }),
  // These four only say that something changed; the UI fetches it.
  z.object({ type: z.literal('harness.updated'), scheduleId: z.string() }),
  z.object({ type: z.literal('journey.updated'), scheduleId: z.string() }),
  z.object({
    type: z.literal('teach.updated'),
    recordingId: z.string(),
    status: TeachRecordingStatus,
    stepCount: count(),
  }),
  z.object({ type: z.literal('taught.updated'), skillId: z.string().nullable() }),
  z.object({
    type: z.literal('error'), // a failure that no message carries
    conversationId: z.string().nullable().default(null),
    runId: z.string().nullable().default(null),
    botId: z.string().nullable().default(null),
    code: z.string(),
    message: text(MAX_BOT_ERROR_MESSAGE),
    at: epochMs(),
  }),
]);
export type BotEvent = z.input<typeof BotEvent>;
