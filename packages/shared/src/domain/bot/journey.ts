/** The board on which a bot, run after run, takes people or items through the stages of a playbook. */
import { z } from 'zod';
import { count, epochMs, text, trimmedText, validRows, withoutDefaults } from '../../schema.ts';
import { BotHarnessRunTrigger } from './harness.ts';

export const BOT_JOURNEY_MAX_ENTITIES = 500;
export const BOT_JOURNEY_TIMELINE_MAX = 20; // older events are folded into `compacted`
export const BOT_JOURNEY_MIN_STAGES = 2;
export const BOT_JOURNEY_MAX_STAGES = 12;
export const BOT_JOURNEY_KEY_MAX = 300;
export const BOT_JOURNEY_LABEL_MAX = 120;
export const BOT_JOURNEY_NOTES_MAX = 1000;
export const BOT_JOURNEY_TEXT_MAX = 280;
export const BOT_JOURNEY_OUTCOME_MAX = 160;
export const BOT_JOURNEY_STAGE_NAME_MAX = 40;
export const BOT_JOURNEY_STAGE_GOAL_MAX = 200;
export const BOT_JOURNEY_STAGE_ID_MAX = 40;
export const BOT_JOURNEY_MAX_FIELDS = 12;
export const BOT_JOURNEY_FIELD_KEY_MAX = 32;
export const BOT_JOURNEY_FIELD_LABEL_MAX = 40;
export const BOT_JOURNEY_FIELD_VALUE_MAX = 200;
export const BOT_JOURNEY_MAX_WAIT_MINUTES = 60 * 24 * 60; // 60 days
export const BOT_JOURNEY_DEFAULT_MAX_NEW_PER_RUN = 10;
export const BOT_JOURNEY_MAX_NEW_PER_RUN = 100;
export const BOT_JOURNEY_MAX_ACTIONS_PER_ENTITY_PER_RUN = 3;
export const BOT_JOURNEY_MAX_WRITES_PER_RUN = 120;
export const BOT_JOURNEY_MAX_WON_KEYS = 5000; // the newest are kept
export const BOT_JOURNEY_MAX_RUNS = 50; // the newest are kept
export const BOT_JOURNEY_INJECT_BUDGET_CHARS = 3500; // for the digest given to one turn
export const BOT_JOURNEY_DIGEST_MAX_DUE = 25;

const BotOrUser = z.enum(['bot', 'user']);

export const BotJourneyStageId = text(BOT_JOURNEY_STAGE_ID_MAX).regex(/^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/);
export const BotJourneyFieldKey = text(1, BOT_JOURNEY_FIELD_KEY_MAX).regex(/^(?!__proto__$|constructor$)[a-z0-9_]+$/);

/** A field that the cards of a journey may carry besides the built-in ones. */
export const BotJourneyField = z.object({
  key: BotJourneyFieldKey,
  label: trimmedText(1, BOT_JOURNEY_FIELD_LABEL_MAX),
});
export type BotJourneyField = z.infer<typeof BotJourneyField>;

export const BotJourneyFields = z
  .array(BotJourneyField)
  .max(BOT_JOURNEY_MAX_FIELDS)
  .refine((fields) => new Set(fields.map(({ key }) => key)).size === fields.length, 'field keys must be unique');
export type BotJourneyFields = z.infer<typeof BotJourneyFields>;

export const BotJourneyStage = z.object({
  id: BotJourneyStageId,
  name: trimmedText(1, BOT_JOURNEY_STAGE_NAME_MAX),
  goal: trimmedText(BOT_JOURNEY_STAGE_GOAL_MAX).default(''),
  minWaitMinutes: count().max(BOT_JOURNEY_MAX_WAIT_MINUTES).default(0), // before moving on
});
export type BotJourneyStage = z.infer<typeof BotJourneyStage>;

const stages = <T extends z.ZodType>(stage: T) =>
  z.array(stage).min(BOT_JOURNEY_MIN_STAGES).max(BOT_JOURNEY_MAX_STAGES);

/** The stages that every entity goes through, in order. */
export const BotJourneyPlaybook = z.object({
  stages: stages(BotJourneyStage),
  maxNewPerRun: z.int().min(1).max(BOT_JOURNEY_MAX_NEW_PER_RUN).default(BOT_JOURNEY_DEFAULT_MAX_NEW_PER_RUN),
  fields: BotJourneyFields.default(() => []),
  origin: BotOrUser,
  updatedAt: epochMs(),
});
export type BotJourneyPlaybook = z.infer<typeof BotJourneyPlaybook>;

export const BOT_JOURNEY_STATUSES = [
  'active',
  'paused',
  'won',
  'lost', // the bot may never contact it again
  'opted_out', // nor this one
] as const;
export const BotJourneyStatus = z.enum(BOT_JOURNEY_STATUSES);
export type BotJourneyStatus = z.infer<typeof BotJourneyStatus>;

export const BOT_JOURNEY_EVENT_TYPES = [
  'tracked',
  'action', // recorded before the bot does it
  'observation',
  'advanced',
  'status',
  'edited', // any other change
] as const;
export const BotJourneyEventType = z.enum(BOT_JOURNEY_EVENT_TYPES);
export type BotJourneyEventType = z.infer<typeof BotJourneyEventType>;

export const BotJourneyEvent = z.object({
  at: epochMs(),
  runNumber: count(), // 0: the user did it
  by: BotOrUser,
  type: BotJourneyEventType,
  stageId: z.string(), // for "advanced", the new one
  text: text(BOT_JOURNEY_TEXT_MAX),
  outcome: text(BOT_JOURNEY_OUTCOME_MAX).nullable(),
});
export type BotJourneyEvent = z.infer<typeof BotJourneyEvent>;

/** A person or item that the bot works: one card on the board. */
export const BotJourneyEntity = z.object({
  id: z.string(),
  scheduleId: z.string(),
  botId: z.string(),
  key: text(1, BOT_JOURNEY_KEY_MAX), // a profile address, e-mail address or ticket; unique in the schedule
  label: text(1, BOT_JOURNEY_LABEL_MAX),
  notes: text(BOT_JOURNEY_NOTES_MAX),
  stageId: z.string(),
  stageEnteredAt: epochMs(),
  status: BotJourneyStatus,
  pausedBy: BotOrUser.optional(), // a paused one without it was paused by the user
  nextActionAt: epochMs().nullable(), // not before
  lastStepRun: count(), // 0: the bot never moved it
  timeline: z.array(BotJourneyEvent).max(BOT_JOURNEY_TIMELINE_MAX), // newest last
  compacted: z.object({ count: z.int().min(1), from: epochMs(), to: epochMs() }).nullable(),
  fields: z.record(BotJourneyFieldKey, text(BOT_JOURNEY_FIELD_VALUE_MAX)).default(() => ({})),
  // What the user has written on it, by "label", "notes", "status" or "fields.<key>".
  corrections: z.record(z.string(), z.object({ at: epochMs(), from: z.string(), to: z.string() })).default(() => ({})),
  origin: BotOrUser,
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type BotJourneyEntity = z.infer<typeof BotJourneyEntity>;

/** One run of the schedule, as the journey saw it. */
export const BotJourneyRun = z.object({
  runNumber: z.int().min(1),
  at: epochMs(),
  trigger: BotHarnessRunTrigger,
  status: z.enum(['ok', 'failed']), // stopped ones failed
  injectedDue: count(),
  tracked: count(),
  actions: count(),
  observations: count(),
  advanced: count(),
  statusChanges: count(),
  refused: count(),
});
export type BotJourneyRun = z.infer<typeof BotJourneyRun>;

/** The journey of one schedule; its entities are rows of their own. */
export const BotJourney = z.object({
  scheduleId: z.string(),
  botId: z.string(),
  enabled: z.boolean().default(false), // it has a playbook and isn't switched off
  disabledByUser: z.boolean().optional(), // the bot can't switch it on again; older rows lack it: then `!enabled`
  playbook: BotJourneyPlaybook.nullable(),
  runs: z.array(BotJourneyRun).max(BOT_JOURNEY_MAX_RUNS), // newest last
  lastInjected: z.string().nullable(), // what the latest turn was given
  // SHA-256 of the keys that must not be contacted: opted out, and lost ones whose card made room.
  suppressed: z.array(z.string()), // any number, like the next: whoever is left out would be contacted again
  lostKeys: z.array(z.string()).default(() => []),
  wonKeys: z.array(z.string()).default(() => []), // the same of won ones; they may be contacted, but not as strangers
  updatedAt: epochMs(),
});
export type BotJourney = z.infer<typeof BotJourney>;

export const emptyBotJourney = (scheduleId: string, botId: string, updatedAt: number): BotJourney => ({
  scheduleId,
  botId,
  enabled: false,
  disabledByUser: false,
  playbook: null,
  runs: [],
  lastInjected: null,
  suppressed: [],
  lostKeys: [],
  wonKeys: [],
  updatedAt,
});

/** The row, of no schedule, that keeps whom no board keeps. */
export const BOT_OPT_OUTS_ID = 'opt-outs';

const DamagedBotJourney = z
  .object({
    ...BotJourney.shape,
    enabled: BotJourney.shape.enabled.catch(false),
    disabledByUser: BotJourney.shape.disabledByUser.catch(undefined),
    playbook: BotJourney.shape.playbook.catch(null),
    runs: validRows(BotJourneyRun).transform((runs) => runs.slice(-BOT_JOURNEY_MAX_RUNS)),
    lastInjected: BotJourney.shape.lastInjected.catch(null),
    suppressed: validRows(z.string()),
    lostKeys: validRows(z.string()),
    wonKeys: validRows(z.string()),
    updatedAt: epochMs().catch(0),
  })
  .transform((journey) => ({
    ...journey,
    enabled: journey.enabled && journey.playbook !== null,
    disabledByUser: journey.disabledByUser ?? !journey.enabled, // a lost playbook isn't the user's "off"
  }));

/** A stored journey, without what is damaged in it; null when it doesn't even name its schedule and bot. */
export const restoreBotJourney = (stored: unknown): BotJourney | null =>
  BotJourney.safeParse(stored).data ?? DamagedBotJourney.safeParse(stored).data ?? null;

export const BotJourneyCounts = z.object({
  byStage: z.record(z.string(), count()), // every stage of the playbook, and older ones that still hold entities
  byStatus: z.record(BotJourneyStatus, count()),
  due: count(),
});
export type BotJourneyCounts = z.infer<typeof BotJourneyCounts>;

/** A journey as the UI sees it. */
export const BotJourneyView = BotJourney.omit({ suppressed: true, lostKeys: true, wonKeys: true }).extend({
  suppressedCount: count(),
  entityCount: count(),
  counts: BotJourneyCounts,
});
export type BotJourneyView = z.infer<typeof BotJourneyView>;

/** An entity as a list shows it. */
export const BotJourneyEntitySummary = BotJourneyEntity.omit({
  timeline: true,
  compacted: true,
  corrections: true,
}).extend({
  lastEvent: BotJourneyEvent.nullable(),
  due: z.boolean(), // the bot can work it now
  readyAt: epochMs().nullable(), // when it becomes due; null: it is due, or won't be
});
export type BotJourneyEntitySummary = z.infer<typeof BotJourneyEntitySummary>;

/** The user's playbook. A stage without an id is new; absent `fields` leave the declared ones. */
export const BotJourneyPlaybookInput = z.object({
  stages: stages(
    z.object(withoutDefaults(BotJourneyStage.shape)).partial({ id: true, goal: true, minWaitMinutes: true }),
  ),
  maxNewPerRun: BotJourneyPlaybook.shape.maxNewPerRun.unwrap().optional(),
  fields: BotJourneyFields.optional(),
});
export type BotJourneyPlaybookInput = z.infer<typeof BotJourneyPlaybookInput>;

export const BotJourneyEntitiesQuery = z.object({
  scheduleId: z.string(),
  stageId: z.string().optional(),
  status: BotJourneyStatus.optional(),
  query: text(200).optional(), // in key, label or notes
  dueOnly: z.boolean().optional(),
  limit: z.int().min(1).max(BOT_JOURNEY_MAX_ENTITIES).optional(),
  offset: count().optional(),
});
export type BotJourneyEntitiesQuery = z.infer<typeof BotJourneyEntitiesQuery>;

/** The user's change to an entity. `fields` are merged; "" or null clears one. */
export const BotJourneyEntityPatch = z
  .object({
    stageId: z.string(),
    status: BotJourneyStatus,
    notes: text(BOT_JOURNEY_NOTES_MAX),
    label: trimmedText(1, BOT_JOURNEY_LABEL_MAX),
    nextActionAt: epochMs().nullable(),
    fields: z
      .record(BotJourneyFieldKey, text(BOT_JOURNEY_FIELD_VALUE_MAX).nullable())
      .refine((fields) => Object.keys(fields).length <= BOT_JOURNEY_MAX_FIELDS, 'too many fields'),
  })
  .partial();
export type BotJourneyEntityPatch = z.infer<typeof BotJourneyEntityPatch>;

/** Why a journey tool refused the bot's call. */
export const BOT_JOURNEY_REFUSALS = {
  OFF: 'journey/off',
  NOT_IN_RUN: 'journey/not-in-run',
  NO_PLAYBOOK: 'journey/no-playbook',
  PLAYBOOK_LOCKED: 'journey/playbook-locked',
  NOT_FOUND: 'journey/not-found',
  INVALID: 'journey/invalid',
  UNKNOWN_FIELD: 'journey/unknown-field',
  SUPPRESSED: 'journey/suppressed',
  LOST: 'journey/lost',
  FROZEN: 'journey/frozen',
  PAUSED: 'journey/paused',
  CLOSED: 'journey/closed',
  SKIP_STAGE: 'journey/skip-stage',
  LAST_STAGE: 'journey/last-stage',
  ONE_STEP_PER_RUN: 'journey/one-step-per-run',
  TOO_SOON: 'journey/too-soon',
  ACTION_LIMIT: 'journey/action-limit',
  NEW_LIMIT: 'journey/new-limit',
  RUN_WRITE_LIMIT: 'journey/run-write-limit',
  FULL: 'journey/full',
} as const;
