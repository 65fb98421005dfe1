import { z } from 'zod';
import { count } from '../schema.ts';
import { PaneStatus } from './pane.ts';

/** One step of a scripted pane; its effects come in the order `data`, `tool`, counters, `status`. */
export const TranscriptStep = z.object({
  delayMs: count(), // after the previous step
  data: z.string().optional(), // "{{model}}", "{{effort}}" and "{{cwd}}" are filled in
  status: PaneStatus.optional(),
  addTokens: z
    .object({
      input: count().default(0),
      output: count().default(0),
      cacheRead: count().default(0),
      cacheWrite: count().default(0),
    })
    .optional(),
  tool: z.object({ name: z.string(), detail: z.string() }).optional(),
  endTurn: z.boolean().optional(),
});
export type TranscriptStep = z.infer<typeof TranscriptStep>;

/** The script of a mock pane. */
export const MockTranscript = z.object({
  id: z.string(),
  adapter: z.string(),
  intro: z.array(TranscriptStep),
  replies: z.array(z.array(TranscriptStep)), // one block for each prompt, then from the first again
});
export type MockTranscript = z.infer<typeof MockTranscript>;
