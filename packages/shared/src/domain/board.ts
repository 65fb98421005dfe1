import { z } from 'zod';
import { count, epochMs } from '../schema.ts';
import { BoardColumnRole, columnRole } from './columnRole.ts';

/** The largest evidence file on a card. */
export const MAX_BOARD_ATTACHMENT_BYTES = 10 * 1024 * 1024;
/** The agent that gives the security verdicts. */
export const SECURITY_AGENT_ID = 'security';

export const BoardColumn = z.object({
  id: z.string(),
  missionId: z.string(),
  title: z.string(),
  order: count(),
  role: BoardColumnRole.nullish(), // read it through `columnRole`
});
export type BoardColumn = z.infer<typeof BoardColumn>;

export const BoardCardType = z.enum(['story', 'task', 'subtask']);
export type BoardCardType = z.infer<typeof BoardCardType>;

/** What is read back from a card's history. */
export const BoardActivityKind = z.enum(['move', 'report', 'note']); // a note is in its writer's own words
export type BoardActivityKind = z.infer<typeof BoardActivityKind>;

/** One line of a card's history. */
export const BoardActivityEntry = z.object({
  at: epochMs(),
  actor: z.string(), // "maestro", a pane's label, "user", or "evu" for the system itself
  message: z.string(),
  kind: BoardActivityKind.optional(), // read it through `activityKind`
});
export type BoardActivityEntry = z.infer<typeof BoardActivityEntry>;

/** Older lines have no kind stored: their sentence tells it. */
export const activityKind = ({ kind, message }: BoardActivityEntry): BoardActivityKind | null =>
  kind ?? (message.startsWith('moved to "') ? 'move' : message.startsWith('report [') ? 'report' : null);

/** An evidence file; `path` is our own copy, so it outlives its source. */
export const BoardAttachment = z.object({
  id: z.string(),
  title: z.string(),
  path: z.string(),
  mimeType: z.string(),
  addedBy: z.string(),
  at: epochMs(),
  source: z.string().optional(), // which file it was, and which version of it
});
export type BoardAttachment = z.infer<typeof BoardAttachment>;

export const BoardCardQuestionStatus = z.enum(['open', 'answered', 'skipped']);
export type BoardCardQuestionStatus = z.infer<typeof BoardCardQuestionStatus>;

export const BoardCardQuestionAnswer = z.object({
  text: z.string().nullable(), // null when the answer is attachments only
  attachmentIds: z.array(z.string()),
  answeredAt: epochMs(),
});
export type BoardCardQuestionAnswer = z.infer<typeof BoardCardQuestionAnswer>;

/** What an agent asks the user on a card instead of stalling on it. */
export const BoardCardQuestion = z.object({
  id: z.string(),
  text: z.string(),
  askedBy: z.string(),
  status: BoardCardQuestionStatus,
  createdAt: epochMs(),
  answer: BoardCardQuestionAnswer.nullable(),
});
export type BoardCardQuestion = z.infer<typeof BoardCardQuestion>;

export const SecurityFindingSeverity = z.enum(['critical', 'high', 'medium', 'low', 'info']);
export type SecurityFindingSeverity = z.infer<typeof SecurityFindingSeverity>;

export const SecurityFinding = z.object({
  severity: SecurityFindingSeverity,
  title: z.string(),
  detail: z.string(),
});
export type SecurityFinding = z.infer<typeof SecurityFinding>;

export const SecurityGateStatus = z.enum(['pending', 'passed', 'failed']);
export type SecurityGateStatus = z.infer<typeof SecurityGateStatus>;

/** The security verdict on a card. */
export const SecurityGate = z.object({
  status: SecurityGateStatus,
  at: epochMs(),
  by: z.string(),
  summary: z.string(),
  findings: z.array(SecurityFinding).default([]),
});
export type SecurityGate = z.infer<typeof SecurityGate>;

export const BoardCard = z.object({
  id: z.string(),
  missionId: z.string(),
  columnId: z.string(),
  parentId: z.string().nullable(), // the card that a subtask hangs on
  type: BoardCardType,
  title: z.string(),
  description: z.string().default(''),
  assigneePaneId: z.string().nullable(),
  previousAssigneePaneId: z.string().nullish(), // the developer pane that gets the card back when it lands in "bug"
  qaOrphanedAt: z.number().nullish(), // lost its reviewer while in QA, and no other has taken it yet
  securityGate: SecurityGate.nullable().default(null),
  docs: z.string().default(''), // Markdown that the executor keeps while it works
  activity: z.array(BoardActivityEntry).default([]), // oldest first
  attachments: z.array(BoardAttachment).default([]),
  questions: z.array(BoardCardQuestion).default([]),
  order: count(),
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type BoardCard = z.infer<typeof BoardCard>;

/** Whether the card may go on to QA. */
export const securityGateSatisfied = (card: Pick<BoardCard, 'securityGate'>, hasSecurityAgent: boolean): boolean =>
  !hasSecurityAgent || card.securityGate?.status === 'passed';

/** The mission's unfinished work: every card outside a done column, whatever the maestro declared. */
export const openBoardCards = (
  missionId: string,
  columns: readonly BoardColumn[],
  cards: readonly BoardCard[],
): BoardCard[] => {
  const done = new Set(
    columns
      .filter((column) => column.missionId === missionId && columnRole(column) === 'done')
      .map((column) => column.id),
  );
  return cards.filter((card) => card.missionId === missionId && !done.has(card.columnId));
};
