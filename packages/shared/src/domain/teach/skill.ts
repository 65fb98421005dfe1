import { z } from 'zod';
import { count, epochMs, text, withoutDefaults } from '../../schema.ts';
import { MAX_WEB_URL } from '../web/account.ts';
import { MAX_WEB_TYPE_TEXT } from '../web/page.ts';
import { BOT_TEACH_PARAM_EXAMPLE_MAX, BOT_TEACH_PARAM_NAME_MAX, TeachStep } from './step.ts';

/** Whether a model or the fixed template wrote the draft. */
export const TeachCompiledBy = z.enum(['claude', 'template']);
export type TeachCompiledBy = z.infer<typeof TeachCompiledBy>;

export const BOT_TEACH_PARAM_DESCRIPTION_MAX = 200;

export const TeachParam = z.object({
  name: text(1, BOT_TEACH_PARAM_NAME_MAX).regex(/^[a-z][a-z0-9_]*$/), // instructions write it as {{name}}
  description: text(BOT_TEACH_PARAM_DESCRIPTION_MAX).default(''),
  required: z.boolean().default(true),
  example: text(BOT_TEACH_PARAM_EXAMPLE_MAX).nullable().default(null), // never what was typed while recording
});
export type TeachParam = z.infer<typeof TeachParam>;

export const BOT_TEACH_INSTRUCTION_MAX = 200;

export const TeachSkillStep = TeachStep.extend({
  instruction: text(BOT_TEACH_INSTRUCTION_MAX).default(''),
});
export type TeachSkillStep = z.infer<typeof TeachSkillStep>;

export const BOT_TEACH_SKILL_NAME_MAX = 60;
export const BOT_TEACH_SKILL_DESCRIPTION_MAX = 300;
export const BOT_TEACH_WHEN_TO_USE_MAX = 500;
export const BOT_TEACH_SUCCESS_CHECK_MAX = 300;
export const BOT_TEACH_MAX_PARAMS = 20;
export const BOT_TEACH_MAX_STEPS = 200;

/** What a recording was compiled into, before the person saves it. */
export const TeachSkillDraft = z.object({
  name: text(1, BOT_TEACH_SKILL_NAME_MAX),
  description: text(BOT_TEACH_SKILL_DESCRIPTION_MAX).default(''),
  whenToUse: text(BOT_TEACH_WHEN_TO_USE_MAX).default(''),
  params: z.array(TeachParam).max(BOT_TEACH_MAX_PARAMS).default([]),
  steps: z.array(TeachSkillStep).max(BOT_TEACH_MAX_STEPS).default([]),
  successCheck: text(BOT_TEACH_SUCCESS_CHECK_MAX).default(''), // how to tell that the task succeeded
  compiledBy: TeachCompiledBy,
});
export type TeachSkillDraft = z.infer<typeof TeachSkillDraft>;

/** A parameter to keep, with its changes. */
export const TeachParamEdit = z
  .object(withoutDefaults(TeachParam.shape))
  .partial({ description: true, required: true, example: true });
export type TeachParamEdit = z.infer<typeof TeachParamEdit>;

export const TeachStepEdit = z.object({
  id: TeachStep.shape.id,
  instruction: text(BOT_TEACH_INSTRUCTION_MAX).optional(),
  removed: z.boolean().optional(),
  fixedText: text(BOT_TEACH_PARAM_EXAMPLE_MAX).nullable().optional(), // null makes it a parameter again
  confirmAllowed: z.boolean().optional(),
});
export type TeachStepEdit = z.infer<typeof TeachStepEdit>;

/** What a review changes in a draft or in a saved skill. */
export const TeachSkillDraftInput = z
  .object({
    ...withoutDefaults(
      TeachSkillDraft.pick({ name: true, description: true, whenToUse: true, successCheck: true }).shape,
    ),
    params: z.array(TeachParamEdit).max(BOT_TEACH_MAX_PARAMS),
    steps: z.array(TeachStepEdit).max(BOT_TEACH_MAX_STEPS),
  })
  .partial();
export type TeachSkillDraftInput = z.infer<typeof TeachSkillDraftInput>;

export const TaughtSkillSummary = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  whenToUse: z.string(),
  accountId: z.string(),
  site: z.string(),
  params: z.array(TeachParam),
  stepCount: count(),
  presses: z.string(), // the same in each run, whatever the parameters are
  compiledBy: TeachCompiledBy,
  recordedAt: epochMs().int(),
  updatedAt: epochMs().int(),
  botIds: z.array(z.string()), // the bots that may run it
});
export type TaughtSkillSummary = z.infer<typeof TaughtSkillSummary>;

export const TaughtSkill = TaughtSkillSummary.extend({
  taughtAs: z.string(), // the task in the words of the person who showed it
  steps: z.array(TeachSkillStep),
  successCheck: z.string(),
  markdown: z.string(), // what a model reads
});
export type TaughtSkill = z.infer<typeof TaughtSkill>;

export const BOT_TEACH_DESCRIPTION_MAX = 500;

/** The file `teach.json` in a taught skill's folder. The parsed record is written, which fixes the order of its keys. */
export const TaughtSkillFile = z.object({
  version: z.literal(1),
  name: TeachSkillDraft.shape.name,
  description: TeachSkillDraft.shape.description,
  whenToUse: TeachSkillDraft.shape.whenToUse,
  taughtAs: text(BOT_TEACH_DESCRIPTION_MAX),
  accountId: z.string(),
  site: text(MAX_WEB_URL),
  params: TeachSkillDraft.shape.params,
  steps: TeachSkillDraft.shape.steps,
  successCheck: TeachSkillDraft.shape.successCheck,
  compiledBy: TeachCompiledBy,
  recordedAt: epochMs().int(),
  updatedAt: epochMs().int(),
});
export type TaughtSkillFile = z.infer<typeof TaughtSkillFile>;

/** The bots named in one save, or in one replacement of a skill's bots. */
export const BOT_TEACH_MAX_BOTS = 50;
export const BOT_TEACH_MAX_PARALLEL_RUNS = 3;
export const BOT_TEACH_RUN_MAX_MS = 5 * 60_000;
/** One parameter value that a run is given. */
export const BOT_TEACH_PARAM_VALUE_MAX = MAX_WEB_TYPE_TEXT;

/** How a replay ended. */
export const TeachReplayStatus = z.enum([
  'done',
  'handoff', // stopped at a step; the rest is the person's
  'failed',
]);
export type TeachReplayStatus = z.infer<typeof TeachReplayStatus>;

/** Why a replay stopped. */
export const TeachReplayRefusal = z.enum([
  'target-not-found',
  'ambiguous-target',
  'destructive',
  'confirmation', // it sends something without the person's permission, or a new dialog is open
  'target-changed', // only a near match of an allowed send step is left, which may do the opposite
  'held-text', // the field holds a text of which the skill cannot tell what has to stay
  'toggle-state', // the taught or present state is unknown, so a click could undo it
  'redacted',
  'off-site',
  'select',
  'refused',
  'timeout',
  'aborted',
]);
export type TeachReplayRefusal = z.infer<typeof TeachReplayRefusal>;
