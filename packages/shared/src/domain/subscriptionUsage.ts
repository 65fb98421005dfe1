import { z } from 'zod';
import { epochMs } from '../schema.ts';
import { AdapterId } from './adapter.ts';

/** "weekly_model" is a weekly quota of one model family. */
export const SubscriptionWindowKind = z.enum(['session', 'weekly', 'weekly_model', 'monthly']);
export type SubscriptionWindowKind = z.infer<typeof SubscriptionWindowKind>;

/** One quota window of an account. */
export const SubscriptionWindow = z.object({
  kind: SubscriptionWindowKind,
  utilization: z.number().min(0).max(100), // percent used
  resetsAt: epochMs().nullable(),
  windowMinutes: z.int().positive().nullable().default(null),
  label: z.string().nullable().default(null), // the model family of a "weekly_model" window
});
export type SubscriptionWindow = z.infer<typeof SubscriptionWindow>;

export const SubscriptionUsageSource = z.enum([
  'oauth-api',
  'codex-app-server',
  'codex-rollout', // session files on disk, so `fetchedAt` is the time of what they hold
  'cursor-api',
  'grok-api',
  'cache',
  'unavailable',
  'mock',
]);
export type SubscriptionUsageSource = z.infer<typeof SubscriptionUsageSource>;

export const SubscriptionUsageStatus = z.enum([
  'ok',
  'stale', // the last good reading, since the latest attempt failed or brought older data
  'not_installed',
  'not_logged_in',
  'unsupported', // there is no quota that can be measured
  'error',
]);
export type SubscriptionUsageStatus = z.infer<typeof SubscriptionUsageStatus>;

/** Pre-paid credits of an account. */
export const SubscriptionCredits = z.object({
  balance: z.number().nullable(),
  unlimited: z.boolean(),
});
export type SubscriptionCredits = z.infer<typeof SubscriptionCredits>;

/** The quota state of one CLI account. */
export const ProviderSubscriptionUsage = z.object({
  adapter: AdapterId,
  account: z.string().nullable(), // e-mail address
  plan: z.string().nullable(), // as the provider reports it
  windows: z.array(SubscriptionWindow),
  source: SubscriptionUsageSource,
  fetchedAt: epochMs().int(), // when the data shown was true
  reason: z.string().nullable(), // why it is unavailable or stale; never holds a secret
  status: SubscriptionUsageStatus.default('ok'),
  lastAttemptAt: epochMs().int().nullable().default(null),
  credits: SubscriptionCredits.nullable().default(null),
});
export type ProviderSubscriptionUsage = z.infer<typeof ProviderSubscriptionUsage>;

/** How the Claude CLI is billed; its plan is known only for a subscription. */
export const ClaudeBilling = z.object({
  mode: z.enum(['subscription', 'api', 'unknown']),
  plan: z.string().optional(),
});
export type ClaudeBilling = z.infer<typeof ClaudeBilling>;

/** The reply of our own agent gateway. Keys that a newer gateway adds are kept for the UI. */
export const EvuUsageSummary = z.looseObject({
  unit: z.literal('credits'),
  used: z.number(),
  budget: z.number(),
  remaining: z.number(),
  resetsAt: z.string(),
  perAlias: z.record(z.string(), z.number()).optional(),
  inputTokens: z.number().optional(),
  cachedInputTokens: z.number().optional(),
});
export type EvuUsageSummary = z.infer<typeof EvuUsageSummary>;
