import { z } from 'zod';
import { epochMs, text } from '../../schema.ts';
import { cutText } from '../../values.ts';
import { isBotModel } from './model.ts';

export const MAX_BOT_NAME = 60;
export const MAX_BOT_DESCRIPTION = 400;
export const MAX_BOT_KEYWORD = 40;
export const MAX_BOT_NOT_FOR = 160;
export const MAX_BOT_NOT_FOR_LINES = 8;
export const MAX_BOT_PERSONA = 20_000;
export const MAX_BOT_MESSAGE = 100_000;
export const MAX_BOT_ERROR_MESSAGE = 2000;
export const MAX_DELEGATION_TEXT = 20_000;
export const MAX_DELEGATION_ACTIVITY = 3;
export const MAX_ASK_PEERS = 512;

export const BotAvatar = z.object({
  glyph: text(1, 40), // the icon's name
  accent: text(1, 40), // a colour token
});
export type BotAvatar = z.infer<typeof BotAvatar>;

/** One skill in the text by which other bots find a bot. */
export const BotSkillCard = z.object({
  id: text(1, 60),
  name: text(1, 80),
  description: text(280),
  examples: z.array(text(160)).max(6).default([]),
});
export type BotSkillCard = z.infer<typeof BotSkillCard>;

/** What other bots see of a bot. */
export const BotCapability = z.object({
  summary: text(280).default(''),
  skills: z.array(BotSkillCard).max(12).default([]),
  keywords: z.array(text(MAX_BOT_KEYWORD)).max(24).default([]),
  notFor: z.array(text(MAX_BOT_NOT_FOR)).max(MAX_BOT_NOT_FOR_LINES).default([]),
});
export type BotCapability = z.infer<typeof BotCapability>;

/** One bot found in the directory, as seen by the bot that searched. */
export const BotDirectoryEntry = z.object({
  botId: z.string(),
  name: z.string(),
  avatar: BotAvatar,
  description: z.string(),
  capability: BotCapability,
  approval: z.enum(['granted', 'needed', 'denied']),
  available: z.boolean(),
});
export type BotDirectoryEntry = z.infer<typeof BotDirectoryEntry>;

export const BOT_SKILLS_MAX = 32;

/** What a bot's session may use. The defaults never widen what an earlier row allowed. */
export const BotToolPolicy = z.object({
  allow: z.array(text(60)).max(64).default([]), // the CLI's own tool names
  deny: z.array(text(60)).max(64).default([]), // wins over `allow`
  web: z.boolean().default(false),
  skills: z.array(text(80)).max(BOT_SKILLS_MAX).default([]), // ids of installed skills
  canGenerateImages: z.boolean().default(false),
  imageModel: text(128).nullable().default(null), // null: automatic
  webAccounts: z.enum(['ask', 'always']).default('ask'),
  desktop: z.boolean().default(false), // moves the mouse and types, without asking again
});
export type BotToolPolicy = z.infer<typeof BotToolPolicy>;

/** Whom a bot may ask, and who may ask it. */
export const BotDelegationPolicy = z.object({
  canDelegate: z.boolean().default(false),
  delegable: z.boolean().default(true),
  allowTo: z.union([z.literal('any'), z.array(z.string()).max(32)]).default('any'),
  maxDepth: z.int().min(0).max(4).nullable().default(null), // can only lower the global limit
  otherPeers: z.enum(['ask', 'always']).default('ask'), // for peers without an edge of their own
  askPeers: z.array(z.string()).max(MAX_ASK_PEERS).default([]), // grow it with `askFirst`
});
export type BotDelegationPolicy = z.infer<typeof BotDelegationPolicy>;

export const BotPresence = z.enum(['idle', 'working', 'waiting_for_approval', 'waiting_for_peer', 'error']);
export type BotPresence = z.infer<typeof BotPresence>;

/** A chat agent that the user built. */
export const Bot = z.object({
  id: z.string(),
  name: text(1, MAX_BOT_NAME),
  avatar: BotAvatar,
  label: text(80).default(''), // job title in the roster
  description: text(MAX_BOT_DESCRIPTION).default(''),
  capability: BotCapability.prefault({}),
  persona: text(MAX_BOT_PERSONA).default(''), // private: other bots never see it
  // Null: automatic. Any id is read, since stored bots load before the CLIs have reported their models.
  model: text(1, 128).nullable().default(null),
  tools: BotToolPolicy.prefault({}),
  delegation: BotDelegationPolicy.prefault({}),
  seeded: z.boolean().default(false),
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type Bot = z.infer<typeof Bot>;

export const BotCreateInput = z.object({
  name: text(1, MAX_BOT_NAME),
  avatar: BotAvatar.optional(),
  label: text(80).optional(),
  description: text(MAX_BOT_DESCRIPTION).optional(),
  capability: BotCapability.optional(),
  persona: text(MAX_BOT_PERSONA).optional(),
  model: z.string().refine(isBotModel, 'unknown model, or not a model of a bot CLI').nullable().optional(),
  tools: BotToolPolicy.optional(),
  delegation: BotDelegationPolicy.optional(),
  preAuthorize: z.array(z.string()).max(16).default([]), // peers it may ask without an approval card
});
export type BotCreateInput = z.infer<typeof BotCreateInput>;

/** `capability`, `tools` and `delegation` replace the old record whole, with defaults for what they leave out. */
export const BotUpdateInput = BotCreateInput.omit({ preAuthorize: true }).partial();
export type BotUpdateInput = z.infer<typeof BotUpdateInput>;

/** Cuts an error message to what a stored record takes; a longer one would make its row unreadable. */
export const clampBotErrorMessage = (message: string): string =>
  message.length <= MAX_BOT_ERROR_MESSAGE ? message : `${cutText(message, MAX_BOT_ERROR_MESSAGE - 1)}…`;

/** Whether the user let this bot use every connected web account without asking first. */
export const botWebAccountsAuthorised = (bot: Pick<Bot, 'tools'>): boolean => bot.tools.webAccounts === 'always';
