/** The rules by which cards change hands at the gates, and the words for it. Agents read the warnings. */
import type { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import type { BoardGate } from '@halvek/shared/domain/boardGate';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { GateLoad, SecurityGateDecision } from './index.ts';

/** No card gets there without an approved audit, on a mission with a security agent. */
export const SECURITY_GATED_ROLES: readonly (BoardColumnRole | null)[] = ['qa_wait', 'qa_test', 'done'];

/** What happens to a card, as its activity and the mover are told. */
export interface Handoff {
  holder: string | null;
  entry: string;
  warning: string | null;
}

const GATE_TEXTS: Record<
  BoardGate,
  { handoff: string; picked: (cards: number) => string; skipped: string; nobody: string }
> = {
  reviewer: {
    handoff: 'QA handoff',
    picked: (cards) => `least-loaded reviewer, ${cards} card(s) in QA`,
    skipped: 'no reviewer pane on this mission',
    nobody:
      'NO_REVIEWER: this card is waiting for QA but the mission has no reviewer pane — nobody can pick it up. Open a reviewer pane (pane_create agentId=reviewer) and reassign the card, or test it yourself.',
  },
  security: {
    handoff: 'security handoff',
    picked: (cards) => `least-loaded security pane, ${cards} card(s) at the gate`,
    skipped: 'no security pane on this mission',
    nobody:
      'NO_SECURITY_AGENT: this card is waiting for the security gate but the mission has no security pane — nobody can audit it, and no card reaches the reviewer without an approved verdict. Open one (pane_create agentId=security) and reassign the card.',
  },
};

/** To the pane with the fewest cards; among equals to the first of the pool. */
export const handToGate = (
  gate: BoardGate,
  pool: readonly GateLoad[],
  holder: string | null,
  holderLabel: string,
): Handoff => {
  const texts = GATE_TEXTS[gate];
  const [picked] = pool.toSorted((a, b) => a.cards - b.cards);
  if (!picked) return { holder, entry: `${texts.handoff} skipped: ${texts.skipped}`, warning: texts.nobody };
  return {
    holder: picked.paneId,
    entry: `${texts.handoff}: reassigned from ${holderLabel} to ${picked.label} (${texts.picked(picked.cards)})`,
    warning: null,
  };
};

/** Back to who delivered the card. */
export const handToDeveloper = (
  developer: { paneId: string; label: string; isOpen: boolean } | null,
  holder: string | null,
  holderLabel: string,
): Handoff => {
  if (!developer) {
    return {
      holder,
      entry: 'bug handoff skipped: no previous developer recorded',
      warning:
        'NO_PREVIOUS_ASSIGNEE: this card never went through the QA handoff, so there is no developer to hand the fix back to — assign it with board_card_update assigneePaneId.',
    };
  }
  const { paneId, label, isOpen } = developer;
  if (!isOpen) {
    return {
      holder,
      entry: 'bug handoff skipped: previous developer pane is closed',
      warning: `PREVIOUS_ASSIGNEE_GONE: the developer pane that delivered this card (${label}) is closed — assign the fix to another executor with board_card_update assigneePaneId.`,
    };
  }
  return {
    holder: paneId,
    entry: `bug handoff: reassigned back from ${holderLabel} to ${label} for the fix`,
    warning: null,
  };
};

/** Where a card without an approved verdict has to go. `columns` are the mission's, in board order. */
export const auditFirst = (
  { securityGate }: Pick<BoardCard, 'securityGate'>,
  columns: readonly BoardColumn[],
): Exclude<SecurityGateDecision, { kind: 'ok' }> => {
  const column = columns.find((candidate) => columnRole(candidate) === 'sec_wait');
  const reason = `SECURITY_GATE_REQUIRED: this mission has a security agent and this card has no approved security verdict (securityGate=${securityGate?.status ?? 'none'}),`;
  if (!column) {
    return {
      kind: 'missing-columns',
      warning: `${reason} but the board has NO waiting-for-security column, so the card went through to QA unaudited. Create the gate columns with board_columns_set (roles sec_wait and sec_test, BEFORE the QA ones) and send this card through them.`,
    };
  }
  return {
    kind: 'redirect',
    column,
    warning: `${reason} so it was routed to the security gate ("${column.title}") instead of QA. The security agent audits it and moves it to the QA column on PASS; on FAIL it goes to the Bug column and comes back to the developer.`,
  };
};

export const joinWarnings = (...parts: (string | null | undefined)[]): string | null =>
  parts.filter(Boolean).join(' ') || null;
