import { type BoardCard, SECURITY_AGENT_ID, securityGateSatisfied } from '@halvek/shared/domain/board';
import { BOARD_GATES, type BoardGate } from '@halvek/shared/domain/boardGate';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import { isExecutorOf } from '@halvek/shared/domain/pane';
import type { StateContext } from '../core/context.ts';
import { columnsOf } from './columns.ts';
import {
  auditFirst,
  type Handoff,
  handToDeveloper,
  handToGate,
  joinWarnings,
  SECURITY_GATED_ROLES,
} from './handoff.ts';
import type { BoardGates } from './index.ts';

const GATES = Object.keys(BOARD_GATES) as BoardGate[];

type GateQueries = Pick<
  BoardGates,
  | 'gatePanes'
  | 'reviewerPanes'
  | 'securityPanes'
  | 'boardGateLoad'
  | 'boardReviewerLoad'
  | 'boardSecurityLoad'
  | 'missionHasSecurityAgent'
  | 'isGatePane'
  | 'waitsForChecker'
  | 'paneLabel'
>;

const gateQueries = ({ state, store: { snapshot } }: StateContext<'missions' | 'panes' | 'squads'>): GateQueries => {
  const gatePanes: BoardGates['gatePanes'] = (missionId, gate) =>
    snapshot.panes
      .filter(
        (pane) =>
          isExecutorOf(pane, missionId) &&
          pane.agentId === BOARD_GATES[gate].agentId &&
          pane.status !== 'done' &&
          pane.status !== 'error',
      )
      .sort((a, b) => a.createdAt - b.createdAt || a.index - b.index);

  const boardGateLoad: BoardGates['boardGateLoad'] = (missionId, gate) => {
    const { waitRole, testRole } = BOARD_GATES[gate];
    const isGate = (role: BoardColumnRole | null) => role === waitRole || role === testRole;
    const columns = columnsOf(snapshot.boardColumns, missionId).filter((column) => isGate(columnRole(column)));
    const columnIds = new Set(columns.map(({ id }) => id));
    const atGate = snapshot.boardCards.filter(({ columnId }) => columnIds.has(columnId));
    return gatePanes(missionId, gate).map(({ id: paneId, label }) => ({
      paneId,
      label,
      cards: atGate.filter(({ assigneePaneId }) => assigneePaneId === paneId).length,
    }));
  };

  return {
    gatePanes,
    reviewerPanes: (missionId) => gatePanes(missionId, 'reviewer'),
    securityPanes: (missionId) => gatePanes(missionId, 'security'),
    boardGateLoad,
    boardReviewerLoad: (missionId) => boardGateLoad(missionId, 'reviewer'),
    boardSecurityLoad: (missionId) => boardGateLoad(missionId, 'security'),

    missionHasSecurityAgent(missionId) {
      if (gatePanes(missionId, 'security').length > 0) return true;
      const squadId = state.missions.findMission(missionId)?.squadId;
      return squadId ? (state.squads.squadById(squadId)?.agentIds.includes(SECURITY_AGENT_ID) ?? false) : false;
    },

    isGatePane(missionId, paneId) {
      const agentId = snapshot.panes.find((pane) => pane.id === paneId && pane.missionId === missionId)?.agentId;
      return Object.values(BOARD_GATES).some((gate) => gate.agentId === agentId);
    },

    waitsForChecker({ missionId, assigneePaneId }, column) {
      const gate = GATES.find((one) => BOARD_GATES[one].waitRole === columnRole(column));
      return gate !== undefined && !gatePanes(missionId, gate).some(({ id }) => id === assigneePaneId);
    },

    paneLabel: (paneId) => (paneId ? (state.panes.findPane(paneId)?.label ?? paneId) : 'nobody'),
  };
};

export const boardGates = (
  ctx: StateContext<'board' | 'missions' | 'observers' | 'panes' | 'qaRecovery' | 'squads'>,
): BoardGates => {
  const { state, store, now } = ctx;
  const queries = gateQueries(ctx);
  const { isGatePane, paneLabel, gatePanes, boardGateLoad } = queries;

  const note = (card: BoardCard, message: string) => card.activity.push({ at: now(), actor: 'evu', message });

  const gateHandoff: BoardGates['gateHandoff'] = (card, role, holder, warning) => ({
    role,
    assigneePaneId: holder,
    previousAssigneePaneId: card.previousAssigneePaneId ?? null,
    warning,
    reviewerLoad: queries.boardReviewerLoad(card.missionId),
    securityLoad: queries.boardSecurityLoad(card.missionId),
  });

  const handOver = (card: BoardCard, { holder, entry }: Handoff) => {
    card.assigneePaneId = holder;
    note(card, entry);
  };

  /** A pane that is gone was a checker's: its developer's closing has freed the card. */
  const rememberDeveloper = (card: BoardCard) => {
    const { missionId, assigneePaneId: holder } = card;
    if (state.panes.findPane(holder) && !isGatePane(missionId, holder)) card.previousAssigneePaneId = holder;
  };

  const applyGateHandoff: BoardGates['applyGateHandoff'] = (card, gate, role) => {
    const { missionId, assigneePaneId: holder } = card;
    const stuck = new Set(
      gatePanes(missionId, gate)
        .filter((pane) => state.qaRecovery?.isQuarantined(pane))
        .map(({ id }) => id),
    );
    const pool = boardGateLoad(missionId, gate).filter(({ paneId }) => !stuck.has(paneId));
    const handoff = handToGate(gate, pool, holder, paneLabel(holder));
    // Between gates the card keeps the name of the developer who delivered it.
    if (pool.length > 0) rememberDeveloper(card);
    handOver(card, handoff);
    return gateHandoff(card, role, handoff.holder, handoff.warning);
  };

  const applyBugHandoff = (card: BoardCard) => {
    const { missionId, assigneePaneId: holder, previousAssigneePaneId: paneId } = card;
    const isOpen = store.snapshot.panes.some(
      (pane) => pane.id === paneId && pane.missionId === missionId && pane.closedAt === null,
    );
    const developer = paneId ? { paneId, label: paneLabel(paneId), isOpen } : null;
    const handoff = handToDeveloper(developer, holder, paneLabel(holder));
    handOver(card, handoff);
    return gateHandoff(card, 'bug', handoff.holder, handoff.warning);
  };

  const securityGateDecision: BoardGates['securityGateDecision'] = (card) => {
    if (securityGateSatisfied(card, queries.missionHasSecurityAgent(card.missionId))) return { kind: 'ok' };
    const decision = auditFirst(card, columnsOf(store.snapshot.boardColumns, card.missionId));
    if (decision.kind === 'missing-columns') {
      note(card, 'security gate not applied: this mission has no waiting-for-security column');
    }
    return decision;
  };

  const withWarning = (warning: string | null, handoff: ReturnType<typeof gateHandoff>) => ({
    ...handoff,
    warning: joinWarnings(warning, handoff.warning),
  });

  return {
    ...queries,
    gateHandoff,
    applyGateHandoff,
    securityGateDecision,

    applyBoardHandoff(card, column) {
      const role = columnRole(column);
      if (role === 'sec_wait') return applyGateHandoff(card, 'security', role);
      if (role === 'bug') return applyBugHandoff(card);
      if (role === null || !SECURITY_GATED_ROLES.includes(role)) return null;

      const decision = securityGateDecision(card);
      if (decision.kind === 'redirect') {
        const { id, title } = decision.column;
        state.board.placeBoardCard(card, id);
        note(card, `security gate: routed to "${title}" before QA — no approved security verdict on this card`);
        return withWarning(decision.warning, applyGateHandoff(card, 'security', 'sec_wait'));
      }
      const warning = decision.kind === 'ok' ? null : decision.warning;
      if (role === 'qa_wait') return withWarning(warning, applyGateHandoff(card, 'reviewer', role));
      return warning ? gateHandoff(card, role, card.assigneePaneId, warning) : null;
    },

    boardCardRecover(cardId, holder, message, orphaned) {
      const card = state.board.requireBoardCard(cardId);
      const at = now();
      rememberDeveloper(card);
      Object.assign(card, { assigneePaneId: holder, qaOrphanedAt: orphaned ? at : null, updatedAt: at });
      note(card, message);
      state.board.pushBoard([cardId]);
      state.observers.cardRecovered(card, message);
      return card;
    },
  };
};
