import { z } from 'zod';
import { count, epochMs, text } from '../../schema.ts';
import { BotAnswerCard, MAX_ANSWER_CARDS } from './answerCard.ts';
import { MAX_BOT_MESSAGE } from './bot.ts';

export const MAX_BOT_ATTACHMENT_BYTES = 20 * 1024 * 1024;
export const MAX_BOT_ATTACHMENTS = 10;
/** The longest base64 text of one attachment. */
export const MAX_BOT_ATTACHMENT_BASE64_LENGTH = Math.ceil(MAX_BOT_ATTACHMENT_BYTES / 3) * 4 + 4;

/** A file that the user attached. Its name is untrusted. */
export const BotMessageAttachment = z.object({
  id: z.uuid(),
  kind: z.enum(['image', 'file']),
  name: text(255),
  mimeType: text(128),
  bytes: count(),
  width: z.int().positive().optional(),
  height: z.int().positive().optional(),
});
export type BotMessageAttachment = z.infer<typeof BotMessageAttachment>;

/** The header of a thread. It counts its messages, so that lists are drawn without loading any. */
export const BotConversation = z.object({
  id: z.string(),
  botId: z.string(),
  title: text(160).default(''),
  createdAt: epochMs(),
  updatedAt: epochMs(),
  messageCount: count().default(0),
  lastMessageAt: epochMs().nullable().default(null),
  hadSchedule: z.literal(true).optional(), // it was a schedule's own, and that was deleted
  /** Attached to the message that the person is still writing. */
  draftAttachments: z.array(BotMessageAttachment).max(MAX_BOT_ATTACHMENTS).default([]).catch([]),
});
export type BotConversation = z.infer<typeof BotConversation>;

export const BotMessageRole = z.enum(['user', 'bot', 'system']);
export type BotMessageRole = z.infer<typeof BotMessageRole>;

export const BotMessageStatus = z.enum(['streaming', 'complete', 'canceled', 'error']);
export type BotMessageStatus = z.infer<typeof BotMessageStatus>;

/** Tokens and cost of a turn, a run or a delegation. */
export const BotUsage = z.object({
  inputTokens: count().default(0),
  outputTokens: count().default(0),
  cacheRead: count().default(0),
  cacheWrite: count().default(0),
  usd: z.number().min(0).default(0),
  credits: z.number().min(0).optional(), // only our own CLI counts in credits
  costLabel: text(40).default(''), // as printed; empty: nothing to show
});
export type BotUsage = z.infer<typeof BotUsage>;

/** An image that a turn made; its bytes stay in the image store. */
export const BotMessageImage = z.object({
  id: z.uuid(),
  mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
  width: z.int().positive(),
  height: z.int().positive(),
  alt: text(1000).default(''),
  adapter: text(16).default(''),
  model: text(128).nullable().default(null),
});
export type BotMessageImage = z.infer<typeof BotMessageImage>;

export const BotMessage = z.object({
  id: z.string(),
  conversationId: z.string(),
  botId: z.string(), // the thread's owner, also when a peer asked
  role: BotMessageRole,
  text: text(MAX_BOT_MESSAGE),
  images: z.array(BotMessageImage).max(4).default([]),
  // Earlier rows may break today's rules; the message matters more than its list of files.
  attachments: z.array(BotMessageAttachment).max(MAX_BOT_ATTACHMENTS).optional().catch(undefined),
  cards: z.array(BotAnswerCard).max(MAX_ANSWER_CARDS).optional(), // a peer's are in its delegation
  contactAgain: z.array(z.string()).optional(), // who had opted out, and the bot asks for: the user decides
  status: BotMessageStatus.default('complete'),
  runId: z.string(), // the id of the user message that opened the turn
  steps: z.array(z.string()).optional().catch(undefined), // on that message, until its work is done: what was done for it
  isRound: z.literal(true).optional(), // a schedule has sent it
  delegationIds: z.array(z.string()).max(32).default([]),
  inboundDelegationId: z.string().nullable().default(null), // on a notice that mirrors a peer's request
  usage: BotUsage.nullable().default(null),
  errorCode: z.string().nullable().default(null),
  errorMessage: z.string().optional(), // why, in the words of whoever refused
  retryAfterSec: count().nullable().default(null), // as the provider said, never guessed
  createdAt: epochMs(),
});
export type BotMessage = z.infer<typeof BotMessage>;

/** The thread of a deleted schedule comes last: the person's own would vanish behind it. */
const rank = ({ hadSchedule, updatedAt }: Pick<BotConversation, 'hadSchedule' | 'updatedAt'>) =>
  hadSchedule ? 0 : updatedAt;

/** The person's own thread with a bot: its newest, leaving out those of schedules. */
export const mainConversation = <Header extends Pick<BotConversation, 'id' | 'botId' | 'hadSchedule' | 'updatedAt'>>(
  conversations: readonly Header[],
  botId: string,
  excluded: ReadonlySet<string>,
): Header | undefined =>
  conversations
    .filter((conversation) => conversation.botId === botId && !excluded.has(conversation.id))
    .reduce<Header | undefined>((newest, next) => (newest && rank(newest) >= rank(next) ? newest : next), undefined);

export const scheduleConversationIds = (schedules: readonly { conversationId: string | null }[]): Set<string> =>
  new Set(schedules.flatMap(({ conversationId }) => conversationId ?? []));
