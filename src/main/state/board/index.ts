import type {
  BoardAttachment,
  BoardCard,
  BoardCardQuestion,
  BoardCardType,
  BoardColumn,
  SecurityFinding,
  SecurityGateStatus,
} from '@halvek/shared/domain/board';
import type { BoardGate } from '@halvek/shared/domain/boardGate';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { Pane } from '@halvek/shared/domain/pane';
import type { WholeContext } from '../core/context.ts';
import type { RowIds } from '../core/store.ts';
import { boardCards } from './cards.ts';
import { boardChecks } from './checks.ts';
import { boardColumns } from './columns.ts';
import { boardEvidence } from './evidence.ts';
import { boardGates } from './gates.ts';
import { boardQuestions } from './questions.ts';

/**
 * The boards of all missions. Operations give back live records. Each that changes a card writes into its activity who
 * did it (`actor`): "maestro", "user", a pane's label, "evu" for the system itself. They fail with a `BoardError`, and
 * have changed nothing then.
 */
export interface Board extends BoardColumns, BoardPlaces, BoardCards, BoardGates, BoardQuestions, BoardEvidence {
  /** Shows the boards, in which these cards have changed, and has the cards saved. */
  pushBoard(cardIds: RowIds): void;
}

interface BoardColumns {
  /**
   * Replaces the columns. One whose title stays keeps its id; the cards of those that go move to the first. A missing
   * role is told from the title.
   */
  boardColumnsSet(
    missionId: string,
    columns: readonly (string | { title: string; role?: BoardColumnRole | null | undefined })[],
    actor: string,
  ): BoardColumn[];
  requireBoardColumn(missionId: string, columnId: string): BoardColumn;
}

interface BoardPlaces {
  /** Without `order`: last. The card's own change is the caller's to announce. */
  placeBoardCard(card: BoardCard, columnId: string, order?: number): void;
}

interface BoardCardInput {
  missionId: string;
  columnId: string;
  type: BoardCardType;
  title: string;
  description?: string | undefined;
  parentId?: string | null | undefined;
  assigneePaneId?: string | null | undefined;
}

export interface BoardCardPatch {
  title?: string | undefined;
  description?: string | undefined;
  docs?: string | undefined;
  assigneePaneId?: string | null | undefined;
  parentId?: string | null | undefined;
  /** An entry for the card's activity. */
  note?: string | undefined;
  /** null clears the verdict. Time and author are the system's. */
  securityGate?:
    | { status: SecurityGateStatus; summary: string; findings?: SecurityFinding[] | undefined }
    | null
    | undefined;
}

interface BoardCards {
  findBoardCard(cardId: string | null | undefined): BoardCard | undefined;
  requireBoardCard(cardId: string): BoardCard;
  /** A card made as done on a mission with a security agent goes to the security gate instead; the warning says so. */
  boardCardCreateWithGate(input: BoardCardInput, actor: string): { card: BoardCard; warning?: string };
  boardCardCreate(input: BoardCardInput, actor: string): BoardCard;
  boardCardUpdate(cardId: string, patch: BoardCardPatch, actor: string): BoardCard;
  /** Into another column the card may change hands, or be sent to the security gate; `handoff` tells. */
  boardCardMoveWithHandoff(
    cardId: string,
    columnId: string,
    order: number | undefined,
    actor: string,
  ): { card: BoardCard; handoff: BoardHandoff | null };
  boardCardMove(cardId: string, columnId: string, order: number | undefined, actor: string): BoardCard;
  /** Deletes the card with all cards under it and their evidence. Gives back their ids, the card's first. */
  boardCardDelete(cardId: string): Promise<string[]>;
  requireBoardParent(missionId: string, parentId: string): void;
  requireBoardAssignee(missionId: string, paneId: string): void;
}

/** How many cards a pane holds at its gate. */
export interface GateLoad {
  paneId: string;
  label: string;
  cards: number;
}

/** What became of a card that entered a column with a rule. */
export interface BoardHandoff {
  role: BoardColumnRole;
  /** The holder afterwards; as before when nobody could take the card. */
  assigneePaneId: string | null;
  previousAssigneePaneId: string | null;
  /** Begins with a code and a colon. */
  warning: string | null;
  reviewerLoad: GateLoad[];
  securityLoad: GateLoad[];
}

/** Security and QA: who checks the cards, and who gets them. */
export interface BoardGates {
  /** The gate's panes that can take cards, the eldest first. */
  gatePanes(missionId: string, gate: BoardGate): Pane[];
  reviewerPanes(missionId: string): Pane[];
  securityPanes(missionId: string): Pane[];
  boardGateLoad(missionId: string, gate: BoardGate): GateLoad[];
  boardReviewerLoad(missionId: string): GateLoad[];
  boardSecurityLoad(missionId: string): GateLoad[];
  /** Also true while the mission's squad has one that is not open yet. */
  missionHasSecurityAgent(missionId: string): boolean;
  /** Whether the pane is a reviewer's or security's, even when it has ended. */
  isGatePane(missionId: string, paneId: string | null | undefined): boolean;
  /** Whether the card lies where a gate's panes fetch it, and none of them that lives holds it. */
  waitsForChecker(card: BoardCard, column: BoardColumn): boolean;
  paneLabel(paneId: string | null | undefined): string;
  securityGateDecision(card: BoardCard): SecurityGateDecision;
  /** Gives the card to the gate's pane that holds the fewest. */
  applyGateHandoff(card: BoardCard, gate: BoardGate, role: BoardColumnRole): BoardHandoff;
  /** The rule of the column in which the card has just been placed. null: it has none. */
  applyBoardHandoff(card: BoardCard, column: BoardColumn): BoardHandoff | null;
  gateHandoff(card: BoardCard, role: BoardColumnRole, holder: string | null, warning: string | null): BoardHandoff;
  /** Gives a card at a gate to another pane, or to nobody for now. */
  boardCardRecover(cardId: string, holder: string | null, note: string, orphaned: boolean): BoardCard;
}

export type SecurityGateDecision =
  | { kind: 'ok' }
  | { kind: 'redirect'; column: BoardColumn; warning: string }
  | { kind: 'missing-columns'; warning: string };

/** What agents ask the person on a card, instead of waiting for an answer. */
interface BoardQuestions {
  boardCardAsk(cardId: string, questions: readonly string[], actor: string): BoardCardQuestion[];
  /** Reaches the maestro at once when it runs. */
  boardCardAnswer(
    cardId: string,
    questionId: string,
    answer: { text: string | null; attachmentIds: readonly string[] },
  ): BoardCard;
  boardCardSkipQuestion(cardId: string, questionId: string): BoardCard;
  boardOpenQuestions(missionId: string): { cardId: string; cardTitle: string; text: string }[];
  requireBoardQuestion(card: BoardCard, questionId: string): BoardCardQuestion;
}

/** Files that show what was tested or delivered. */
export interface BoardEvidence {
  /**
   * Keeps a copy, in place of the agent's last one with that title if the file has only grown since, and the card was not
   * moved. Files that look like credentials are refused.
   */
  boardCardAttach(
    cardId: string,
    sourcePath: string,
    title: string | undefined,
    actor: string,
  ): Promise<BoardAttachment>;
  /** For a file of which nobody knows for which card it was made. */
  missionAttach(missionId: string, sourcePath: string, title: string): Promise<BoardAttachment>;
  /** `ownerId`: a card, or a mission. */
  boardAttachmentRead(
    ownerId: string,
    attachmentId: string,
  ): Promise<{ dataUrl: string; mimeType: string; title: string }>;
}

export const createBoard = (ctx: WholeContext): Board => ({
  pushBoard: (cardIds) =>
    ctx.store.changed({ show: ['boardColumns', 'boardCards'], save: { boardColumns: [], boardCards: cardIds } }),
  ...boardChecks(ctx),
  ...boardColumns(ctx),
  ...boardCards(ctx),
  ...boardGates(ctx),
  ...boardQuestions(ctx),
  ...boardEvidence(ctx),
});
