import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import type { BoardCard } from '@halvek/shared/domain/board';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { StateContext } from '../core/context.ts';
import { badParent, requireMission } from './checks.ts';
import { evidenceFolder } from './evidence.ts';
import { joinWarnings } from './handoff.ts';
import type { Board, BoardCardPatch } from './index.ts';
import { isAncestor, lastOrder, placeCard, withDescendants } from './place.ts';

/** The fields that a patch sets as they are, with their names in a card's activity. */
const PLAIN_FIELDS = {
  title: 'title',
  description: 'description',
  docs: 'docs',
  assigneePaneId: 'assignee',
  parentId: 'parent',
} as const satisfies Partial<Record<keyof BoardCard & keyof BoardCardPatch, string>>;

/** Where nobody works on a card, also if somebody holds it. */
const AT_REST: readonly (BoardColumnRole | null)[] = ['backlog', 'sec_wait', 'qa_wait', 'done'];

type CardOperations = Pick<
  Board,
  | 'placeBoardCard'
  | 'boardCardCreateWithGate'
  | 'boardCardCreate'
  | 'boardCardUpdate'
  | 'boardCardMoveWithHandoff'
  | 'boardCardMove'
  | 'boardCardDelete'
>;

export const boardCards = (ctx: StateContext<'board' | 'missions' | 'observers' | 'panes'>): CardOperations => {
  const { state, store, folders, now } = ctx;
  const { snapshot } = store;

  /** A card can't be made as done past the audit: it goes to the gate. Gives back the warning for its maker. */
  const auditNewCard = (card: BoardCard): string | null => {
    const decision = state.board.securityGateDecision(card);
    if (decision.kind === 'ok') return null;
    if (decision.kind === 'missing-columns') return decision.warning;
    const { id, title } = decision.column;
    card.columnId = id;
    const message = `security gate: routed to "${title}" instead of Done — no approved security verdict on this card`;
    card.activity.push({ at: now(), actor: 'evu', message });
    return joinWarnings(decision.warning, state.board.applyGateHandoff(card, 'security', 'sec_wait').warning);
  };

  const boardCardCreateWithGate: CardOperations['boardCardCreateWithGate'] = (input, actor) => {
    const { missionId, columnId, type, title, description = '' } = input;
    const parentId = input.parentId || null;
    const assigneePaneId = input.assigneePaneId || null;
    requireMission(ctx, missionId);
    const column = state.board.requireBoardColumn(missionId, columnId);
    if (parentId) state.board.requireBoardParent(missionId, parentId);
    if (assigneePaneId) state.board.requireBoardAssignee(missionId, assigneePaneId);

    const at = now();
    const card: BoardCard = {
      id: randomUUID(),
      missionId,
      columnId,
      parentId,
      type,
      title,
      description,
      assigneePaneId,
      securityGate: null,
      docs: '',
      activity: [{ at, actor, message: 'created' }],
      attachments: [],
      questions: [],
      order: 0,
      createdAt: at,
      updatedAt: at,
    };
    const warning = columnRole(column) === 'done' ? auditNewCard(card) : null;
    card.order = lastOrder(snapshot.boardCards, card.columnId);
    snapshot.boardCards.push(card);
    state.board.pushBoard([card.id]);
    state.observers.cardCreated(card);
    return { card, ...(warning && { warning }) };
  };

  const worksOnCard = (paneId: string) => {
    const resting = new Set(
      snapshot.boardColumns.filter((one) => AT_REST.includes(columnRole(one))).map(({ id }) => id),
    );
    return snapshot.boardCards.some((card) => card.assigneePaneId === paneId && !resting.has(card.columnId));
  };

  const boardCardMoveWithHandoff: CardOperations['boardCardMoveWithHandoff'] = (cardId, columnId, order, actor) => {
    const card = state.board.requireBoardCard(cardId);
    const target = state.board.requireBoardColumn(card.missionId, columnId);
    const from = snapshot.boardColumns.find(({ id }) => id === card.columnId);
    const isNewColumn = card.columnId !== columnId;
    const assigneeBefore = card.assigneePaneId;

    state.board.placeBoardCard(card, columnId, order);
    const at = now();
    card.updatedAt = at;
    // The times that a card came back from QA are counted by this text.
    card.activity.push({ at, actor, message: `moved to "${target.title}"`, kind: 'move' });
    // A checker that was opened after the card had come gets it when the card is moved there again.
    const isUnchecked = () => !isNewColumn && state.board.waitsForChecker(card, target);
    const handoff = isNewColumn || isUnchecked() ? state.board.applyBoardHandoff(card, target) : null;
    const isHandedOn = isNewColumn && columnRole(target) !== 'backlog'; // put off, its changes may lie there half done
    if (assigneeBefore && isHandedOn && !worksOnCard(assigneeBefore)) state.panes.forgetFilesTouched(assigneeBefore);
    state.board.pushBoard([cardId]);
    state.observers.cardMoved(card, { from, to: target, assigneeBefore });
    return { card, handoff };
  };

  return {
    boardCardCreateWithGate,
    boardCardCreate: (input, actor) => boardCardCreateWithGate(input, actor).card,
    boardCardMoveWithHandoff,
    boardCardMove: (...move) => boardCardMoveWithHandoff(...move).card,

    placeBoardCard(card, columnId, order) {
      const renumbered = placeCard(snapshot.boardCards, card, columnId, order).map(({ id }) => id);
      store.changed({ show: [], save: { boardCards: renumbered } }); // shown with the card itself
    },

    boardCardUpdate(cardId, patch, actor) {
      const card = state.board.requireBoardCard(cardId);
      const { missionId } = card;
      const { note, securityGate: verdict } = patch;
      if (patch.parentId) {
        state.board.requireBoardParent(missionId, patch.parentId);
        if (isAncestor(snapshot.boardCards, cardId, patch.parentId)) {
          throw badParent('A card cannot be its own ancestor.');
        }
      }
      if (patch.assigneePaneId) state.board.requireBoardAssignee(missionId, patch.assigneePaneId);

      const at = now();
      const changed: string[] = [];
      for (const [key, label] of Object.entries(PLAIN_FIELDS) as [keyof typeof PLAIN_FIELDS, string][]) {
        const isId = key === 'assigneePaneId' || key === 'parentId';
        const value = isId && patch[key] === '' ? null : patch[key];
        if (value === undefined || value === card[key]) continue;
        Object.assign(card, { [key]: value });
        changed.push(label);
      }
      if (verdict !== undefined) {
        card.securityGate = verdict && {
          status: verdict.status,
          at,
          by: actor,
          summary: verdict.summary,
          findings: verdict.findings ?? [],
        };
        changed.push(`securityGate=${verdict?.status ?? 'cleared'}`);
      }
      if (changed.length > 0) card.activity.push({ at, actor, message: `updated ${changed.join(', ')}` });
      if (note) card.activity.push({ at, actor, message: note, kind: 'note' });
      if (changed.length > 0 || note) card.updatedAt = at;
      state.board.pushBoard([cardId]);
      state.observers.cardUpdated(card, changed, patch);
      return card;
    },

    async boardCardDelete(cardId) {
      const { missionId } = state.board.requireBoardCard(cardId);
      const cleared = new Set<string>();
      // A file that can't be removed must not keep the card.
      const removeFiles = async (id: string) => {
        const folder = evidenceFolder(folders, missionId, id);
        if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
      };
      // Cards that are put below it during a wait go, too.
      for (let next: string | undefined = cardId; next;) {
        cleared.add(next);
        await removeFiles(next);
        next = withDescendants(snapshot.boardCards, cardId).find((id) => !cleared.has(id));
      }
      const removed = snapshot.boardCards.filter(({ id }) => cleared.has(id));
      if (removed.length === 0) return [...cleared]; // deleted by another call meanwhile

      snapshot.boardCards = snapshot.boardCards.filter(({ id }) => !cleared.has(id));
      state.board.pushBoard(cleared);
      state.observers.cardsDeleted(missionId, removed, [...cleared]);
      // Files that were attached during the waits. No more can come: their card is gone.
      for (const card of removed) if (card.attachments.length > 0) await removeFiles(card.id);
      return [...cleared];
    },
  };
};
