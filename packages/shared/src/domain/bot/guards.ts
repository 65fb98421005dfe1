import { z } from 'zod';

/** The limits of every bot run. A run is what one message of the user sets going, its delegations included. */
export const BotGuards = z.object({
  maxDepth: z.int().min(0).max(4).default(2),
  maxFanout: z.int().min(1).max(8).default(3), // delegations of one bot at the same time
  maxPerRun: z.int().min(1).max(20).default(6), // delegations of a whole run
  maxClarifications: z.int().min(0).max(4).default(2), // questions back, for each delegation
  ttlMs: z
    .int()
    .positive()
    .default(20 * 60_000), // silence, not work, ends a turn: the longest tool call takes 10 minutes
  maxTtlMs: z
    .int()
    .positive()
    .default(30 * 60_000), // the longest silence that a bot may grant its peer
  stallMs: z
    .int()
    .positive()
    .default(2 * 60_000), // silence after which the card shows a warning
  budgetUsd: z.number().min(0).default(1), // 0: no limit
  budgetWarnAt: z.number().min(0).max(1).default(0.8), // the part of the budget at which bots are told to wrap up
  maxConcurrentSessions: z.int().min(1).max(8).default(3),
  sessionIdleMs: z
    .int()
    .positive()
    .default(15 * 60_000),
});
export type BotGuards = z.infer<typeof BotGuards>;

export const defaultBotGuards = (): BotGuards => BotGuards.parse({});

export const BOT_ERROR_CODES = {
  UNAVAILABLE: 'bots/unavailable',
  NOT_FOUND: 'bots/not-found',
  MODEL_NOT_ALLOWED: 'bots/model-not-allowed',
  NOT_DELEGABLE: 'bots/not-delegable',
  DELEGATION_NOT_ALLOWED: 'bots/delegation-not-allowed',
  CYCLE: 'bots/cycle',
  DEPTH_LIMIT: 'bots/depth-limit',
  FANOUT_LIMIT: 'bots/fanout-limit',
  RUN_LIMIT: 'bots/run-limit',
  BUDGET_EXHAUSTED: 'bots/budget-exhausted',
  EDGE_DENIED: 'bots/edge-denied',
  CALLEE_UNAVAILABLE: 'bots/callee-unavailable',
  TIMEOUT: 'bots/timeout',
  CANCELED: 'bots/canceled',
  CHANGED: 'bots/changed',
  INTERRUPTED: 'bots/interrupted', // the app restarted in the middle
  NEEDS_MORE_INFO: 'bots/needs-more-info',
  RUNTIME_UNAVAILABLE: 'bots/runtime-unavailable', // also for a failure without a code of its own
  RATE_LIMITED: 'bots/rate-limited',
  SKIPPED: 'bots/skipped', // apart from CANCELED: it tells the calling bot to answer without this peer
  NEEDS_PERMISSION: 'bots/needs-permission', // a run had to do without something, as nobody was there to allow it
  BUSY: 'bots/busy',
  SCHEDULE_INVALID: 'bots/schedule-invalid',
  JOURNEY_INVALID: 'bots/journey-invalid',
  ATTACHMENT_INVALID: 'bots/attachment-invalid',
  ATTACHMENT_TOO_BIG: 'bots/attachment-too-big',
  ATTACHMENT_TOO_MANY: 'bots/attachment-too-many',
  ATTACHMENT_EMPTY: 'bots/attachment-empty',
  ATTACHMENT_GONE: 'bots/attachment-gone',
} as const;
