import { z } from 'zod';

export const ReportStatus = z.enum(['progress', 'done', 'blocked', 'failed']);
export type ReportStatus = z.infer<typeof ReportStatus>;

/** What an evaluation of the work advises the maestro to do next. */
export const SuggestedNextAction = z.object({
  verdict: z.enum(['SUCCESS', 'RETRY', 'CHANGE_MODEL', 'CHANGE_AGENT', 'ESCALATE_TO_MAESTRO']),
  model: z.string().nullable(),
  agent: z.string().nullable(),
  confidence: z.number(),
  downgraded: z.enum(['no_other_model', 'no_other_agent']).nullable(), // why not a change that would have been better
});
export type SuggestedNextAction = z.infer<typeof SuggestedNextAction>;

/** A report of an executor that waits for the maestro. */
export const InboxEntry = z.object({
  id: z.string(),
  missionId: z.string(),
  paneId: z.string(),
  paneLabel: z.string(),
  status: ReportStatus,
  summary: z.string(),
  cardId: z.string().nullable(),
  needsDecision: z.string().nullable(), // what the maestro has to answer
  createdAt: z.number(),
  read: z.boolean(),
  suggestedNextAction: SuggestedNextAction.optional(),
});
export type InboxEntry = z.infer<typeof InboxEntry>;

/** `isReserve`: nobody sees it before the next start of the app, unless it is withdrawn until then. */
export const StoredReport = InboxEntry.extend({ isReserve: z.literal(true).optional() });
export type StoredReport = z.infer<typeof StoredReport>;
