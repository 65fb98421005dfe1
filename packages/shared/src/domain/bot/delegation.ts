import { z } from 'zod';
import { count, epochMs, text } from '../../schema.ts';
import { BotAnswerCard, MAX_ANSWER_CARDS } from './answerCard.ts';
import { MAX_BOT_ERROR_MESSAGE, MAX_DELEGATION_ACTIVITY, MAX_DELEGATION_TEXT } from './bot.ts';
import { BotUsage } from './conversation.ts';

export const BotDelegationStatus = z.enum([
  'awaiting_approval',
  'submitted',
  'working',
  'input_required', // the callee asked the caller a question
  'completed',
  'failed',
  'canceled',
  'rejected', // a permission was missing
  'expired',
]);
export type BotDelegationStatus = z.infer<typeof BotDelegationStatus>;

/** A row never leaves one of these; asking again makes a new row. */
export const BOT_DELEGATION_TERMINAL = [
  'completed',
  'failed',
  'canceled',
  'rejected',
  'expired',
] as const satisfies readonly BotDelegationStatus[];

export const isBotDelegationTerminal = (status: string): boolean =>
  BOT_DELEGATION_TERMINAL.some((terminal) => terminal === status);

export const BotDelegationRequest = z.object({
  objective: text(1, MAX_DELEGATION_TEXT),
  context: text(MAX_DELEGATION_TEXT).default(''),
  expectedOutput: text(MAX_DELEGATION_TEXT).default(''),
  constraints: z.array(text(280)).max(12).default([]),
});
export type BotDelegationRequest = z.infer<typeof BotDelegationRequest>;

/** The callee's answer. The caller reads the summary alone, so it says all that the cards show. */
export const BotDelegationResult = z.object({
  summary: text(MAX_DELEGATION_TEXT),
  data: z.unknown().optional(),
  cards: z.array(BotAnswerCard).max(MAX_ANSWER_CARDS).default([]),
  sources: z.array(text(2048)).max(20).default([]),
  caveats: z.array(text(280)).max(8).default([]),
  checkedAt: epochMs().nullable().default(null),
});
export type BotDelegationResult = z.infer<typeof BotDelegationResult>;

export const BotDelegationClarification = z.object({
  question: text(MAX_DELEGATION_TEXT),
  answer: text(MAX_DELEGATION_TEXT).nullable().default(null),
  askedAt: epochMs(),
  answeredAt: epochMs().nullable().default(null),
});
export type BotDelegationClarification = z.infer<typeof BotDelegationClarification>;

/** One request from a bot, the caller, to another, the callee. */
export const BotDelegation = z.object({
  id: z.string(),
  rootMessageId: z.string(), // the user message above the whole tree: budget and cancelling go by it
  conversationId: z.string(), // the thread that the user watches
  calleeConversationId: z.string().nullable().default(null),
  parentDelegationId: z.string().nullable().default(null),
  chain: z.array(z.string()).max(8).default([]), // bot ids from the first caller to this callee
  depth: count().default(0),
  fromBotId: z.string(),
  toBotId: z.string(),
  hopNumber: z.int().min(1), // given once, in the order in which the run's hops started
  why: text(280).default(''),
  model: z.string().nullable().default(null), // the one that the callee ran with
  candidates: z
    .array(z.object({ botId: z.string(), name: z.string() }))
    .max(8)
    .default([]),
  status: BotDelegationStatus,
  queuePosition: count().nullable().default(null),
  request: BotDelegationRequest,
  clarifications: z.array(BotDelegationClarification).max(4).default([]),
  result: BotDelegationResult.nullable().default(null),
  error: z
    .object({ code: z.string(), message: text(MAX_BOT_ERROR_MESSAGE) })
    .nullable()
    .default(null),
  activity: z.array(text(200)).max(MAX_DELEGATION_ACTIVITY).default([]), // newest last
  usage: BotUsage.nullable().default(null),
  createdAt: epochMs(),
  updatedAt: epochMs(),
  startedAt: epochMs().nullable().default(null),
  finishedAt: epochMs().nullable().default(null),
  isUnread: z.boolean().default(false), // it ended when the caller no longer waited: its next turn is told
  ttlMs: z.int().positive(), // the longest silence of the callee, not the longest work
});
export type BotDelegation = z.infer<typeof BotDelegation>;

/** Nobody has answered the request for the user's OK, perhaps until the app ended: the callee was never asked. */
export const isUnapproved = ({
  status,
  error,
  startedAt,
  calleeConversationId,
}: Pick<BotDelegation, 'calleeConversationId' | 'error' | 'startedAt' | 'status'>): boolean =>
  (status === 'expired' || error?.code === 'bots/interrupted') && startedAt === null && calleeConversationId === null;

const REFUSED_AT_CREATION = new Set([
  'bots/cycle',
  'bots/depth-limit',
  'bots/fanout-limit',
  'bots/run-limit',
  'bots/budget-exhausted',
  'bots/edge-denied',
  'bots/not-delegable',
  'bots/delegation-not-allowed',
]);

/** The hop never started: it takes no number, and counts against no limit. */
export const isRefusedAtCreation = ({ error }: Pick<BotDelegation, 'error'>): boolean =>
  error !== null && REFUSED_AT_CREATION.has(error.code);
