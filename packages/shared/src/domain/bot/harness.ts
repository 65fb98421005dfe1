/** What the runs of a bot's schedule learned, and how each run changed it. */
import { z } from 'zod';
import { count, trimmedText, validRows } from '../../schema.ts';

export const BOT_HARNESS_MAX_FACTS = 80;
export const BOT_HARNESS_FACT_MAX_CHARS = 400;
export const BOT_HARNESS_INJECT_BUDGET_CHARS = 4000; // for the facts given to one turn
export const BOT_HARNESS_MAX_TAKEN_BACK = 20; // the newest are kept
export const BOT_HARNESS_MAX_RUNS = 50; // the newest are kept
export const BOT_HARNESS_MAX_OPS = 10; // of one update by the bot; the rest is refused

export const BOT_HARNESS_FACT_KINDS = ['insight', 'procedure', 'pitfall', 'preference', 'data'] as const;
export const BotHarnessFactKind = z.enum(BOT_HARNESS_FACT_KINDS);
export type BotHarnessFactKind = z.infer<typeof BotHarnessFactKind>;

export const FactText = trimmedText(1, BOT_HARNESS_FACT_MAX_CHARS);

/** A note for the next runs. The bot never rewrites or removes one that is pinned or the user's own. */
export const BotHarnessFact = z.object({
  id: z.string(),
  scheduleId: z.string(),
  botId: z.string(),
  kind: BotHarnessFactKind,
  text: FactText,
  origin: z.enum(['bot', 'user']), // who wrote the text as it is now
  writtenAt: z.string().optional(), // that text; absent: with the note
  pinned: z.boolean(),
  sourceRun: count(), // 0: the user added it
  confirmations: count(), // how often the bot found it true again
  createdAt: z.string(), // ISO 8601, as all times here
  updatedAt: z.string(),
});
export type BotHarnessFact = z.infer<typeof BotHarnessFact>;

export const BotHarnessRunStatus = z.enum([
  'ok',
  'failed', // stopped ones too
  'skipped_busy', // its conversation was busy, so no turn ran
  'no_progress', // it ended without using a tool
]);
export type BotHarnessRunStatus = z.infer<typeof BotHarnessRunStatus>;

export const BotHarnessRunTrigger = z.enum([
  'schedule',
  'manual',
  'chat', // the user wrote in the schedule's conversation
]);
export type BotHarnessRunTrigger = z.infer<typeof BotHarnessRunTrigger>;

/** One run and what it did to the facts. */
export const BotHarnessRun = z.object({
  runNumber: count(),
  at: z.string(),
  status: BotHarnessRunStatus,
  trigger: BotHarnessRunTrigger,
  injectedFacts: count(),
  added: count(),
  updated: count(),
  confirmed: count(),
  removed: count(),
  rejected: count(),
});
export type BotHarnessRun = z.infer<typeof BotHarnessRun>;

/** The harness of one schedule. */
export const BotHarness = z.object({
  scheduleId: z.string(),
  botId: z.string(),
  enabled: z.boolean().default(true),
  facts: z.array(BotHarnessFact).max(BOT_HARNESS_MAX_FACTS),
  takenBack: z // texts that the user has removed or replaced: no run writes them again. Newest last
    .array(z.string())
    .max(BOT_HARNESS_MAX_TAKEN_BACK)
    .default(() => []),
  runs: z.array(BotHarnessRun).max(BOT_HARNESS_MAX_RUNS), // newest last
  lastInjected: z.string().nullable(), // what the latest turn was given
  updatedAt: z.string(),
});
export type BotHarness = z.infer<typeof BotHarness>;

export const emptyBotHarness = (scheduleId: string, botId: string, updatedAt: string): BotHarness => ({
  scheduleId,
  botId,
  enabled: true,
  facts: [],
  takenBack: [],
  runs: [],
  lastInjected: null,
  updatedAt,
});

const DamagedBotHarness = z.object({
  ...BotHarness.shape,
  enabled: BotHarness.shape.enabled.catch(true),
  facts: validRows(BotHarnessFact).transform((facts) => facts.slice(0, BOT_HARNESS_MAX_FACTS)),
  takenBack: validRows(z.string()).transform((texts) => texts.slice(-BOT_HARNESS_MAX_TAKEN_BACK)),
  runs: validRows(BotHarnessRun).transform((runs) => runs.slice(-BOT_HARNESS_MAX_RUNS)),
  lastInjected: BotHarness.shape.lastInjected.catch(null),
  updatedAt: z.string().catch('1970-01-01T00:00:00.000Z'),
});

/** A stored harness, without what is damaged in it; null when it doesn't even name its schedule and bot. */
export const restoreBotHarness = (stored: unknown): BotHarness | null =>
  BotHarness.safeParse(stored).data ?? DamagedBotHarness.safeParse(stored).data ?? null;

export const BotHarnessFactCreateInput = BotHarnessFact.pick({ scheduleId: true, kind: true, text: true });
export type BotHarnessFactCreateInput = z.infer<typeof BotHarnessFactCreateInput>;

export const BotHarnessFactPatch = BotHarnessFact.pick({ text: true, kind: true, pinned: true }).partial();
export type BotHarnessFactPatch = z.infer<typeof BotHarnessFactPatch>;
