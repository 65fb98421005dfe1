import { z } from 'zod';
import { epochMs, text, trimmedText } from '../../schema.ts';
import { MAX_WEB_URL } from '../web/account.ts';
import { BOT_TEACH_DESCRIPTION_MAX, BOT_TEACH_MAX_STEPS, TeachSkillDraft } from './skill.ts';
import { TeachRecordingStatus, TeachStep } from './step.ts';

/** A recording stops by itself after this time. */
export const BOT_TEACH_MAX_RECORDING_MS = 30 * 60_000;

export const BOT_TEACH_ERROR_CODES = {
  BUSY: 'bots/teach-busy', // another recording is live, or no run slot became free
  INVALID: 'bots/teach-invalid',
} as const;

/** What a person showed in the browser of one of their web accounts. */
export const TeachRecording = z.object({
  id: z.string(),
  description: text(BOT_TEACH_DESCRIPTION_MAX),
  accountId: z.string(),
  site: text(MAX_WEB_URL),
  startUrl: text(MAX_WEB_URL),
  status: TeachRecordingStatus,
  startedAt: epochMs().int(),
  endedAt: epochMs().int().nullable().default(null),
  steps: z.array(TeachStep).max(BOT_TEACH_MAX_STEPS).default([]),
  truncated: z.boolean().default(false), // later steps were dropped
  draft: TeachSkillDraft.nullable().default(null), // once ready
  error: text(300).nullable().default(null),
});
export type TeachRecording = z.infer<typeof TeachRecording>;

export const TeachStartInput = z.object({
  description: trimmedText(1, BOT_TEACH_DESCRIPTION_MAX),
  accountId: text(1, 64),
  startUrl: text(MAX_WEB_URL).optional(),
});
export type TeachStartInput = z.infer<typeof TeachStartInput>;
