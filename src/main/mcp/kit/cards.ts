/** Who may touch which card: a maestro those of its mission, an executor those that it holds. */
import { type BoardActivityEntry, activityKind, type BoardCard, SECURITY_AGENT_ID } from '@halvek/shared/domain/board';
import { columnRole } from '@halvek/shared/domain/columnRole';
import type { Pane } from '@halvek/shared/domain/pane';
import type { AppState } from '../../state/index.ts';
import type { ToolCallContext } from '../tool.ts';
import type { callerGuards } from './callers.ts';
import { ToolRefusal } from './refusal.ts';

export const cardGuards = (
  state: Pick<AppState, 'board' | 'get' | 'inbox' | 'panes'>,
  { guardMission }: Pick<ReturnType<typeof callerGuards>, 'guardMission'>,
) => {
  const requireCard = (cardId: string): BoardCard => {
    const card = state.board.findBoardCard(cardId);
    if (card) return card;
    throw new ToolRefusal('NO_CARD', `Board card "${cardId}" does not exist.`);
  };

  const namedMission = (ctx: ToolCallContext, named?: string | null): string => {
    const missionId = ctx.missionId ?? named;
    if (missionId) return missionId;
    throw new ToolRefusal('NO_MISSION', 'Pass `missionId` — this caller has no mission identity.');
  };

  const callerPane = (paneId: string): Pane => {
    const pane = state.panes.findPane(paneId);
    if (pane) return pane;
    throw new ToolRefusal('NO_PANE', `Caller's pane "${paneId}" no longer exists.`);
  };

  const guardPilotCard = (ctx: ToolCallContext, cardId: string, { securityGate = false } = {}): void => {
    if (ctx.paneId === null) return;
    const card = requireCard(cardId);
    const pane = state.panes.findPane(ctx.paneId);
    if (!pane || card.missionId !== pane.missionId || card.assigneePaneId !== pane.id) {
      throw new ToolRefusal(
        'BOARD_NOT_ASSIGNED',
        `Card "${cardId}" is not assigned to you. You can only move/update cards whose assignee is your own pane; use board_read to see your assignments.`,
      );
    }
    if (securityGate && pane.agentId !== SECURITY_AGENT_ID) {
      throw new ToolRefusal(
        'SECURITY_GATE_FORBIDDEN',
        "Only the security agent (agentId=security) writes a card's securityGate verdict — you cannot approve your own work. Deliver the card to the security column and let the audit record the verdict.",
      );
    }
  };

  const guardMaestroCard = (ctx: ToolCallContext, cardId: string): void =>
    guardMission(ctx, requireCard(cardId).missionId);

  return {
    guardPilotCard,
    guardMaestroCard,
    guardCardAccess: (ctx: ToolCallContext, cardId: string): void =>
      ctx.paneId === null ? guardMaestroCard(ctx, cardId) : guardPilotCard(ctx, cardId),

    /** An executor's board is that of its pane's mission, whatever its arguments name. */
    boardMissionFor: (ctx: ToolCallContext, named?: string | null): string => {
      if (ctx.paneId === null) return namedMission(ctx, named);
      const { missionId } = callerPane(ctx.paneId);
      if (missionId) return missionId;
      throw new ToolRefusal('NO_MISSION', 'This pane does not belong to a mission — there is no board for it.');
    },
    reviewMissionFor: namedMission,

    /** Who a change of the board is booked to. */
    boardActor: (ctx: ToolCallContext): string =>
      ctx.paneId === null ? 'maestro' : (state.panes.findPane(ctx.paneId)?.label ?? ctx.paneId),

    /** The caller, when it is the security agent of a mission. */
    securityPaneFor: (ctx: ToolCallContext, toolName: string): { pane: Pane; missionId: string } => {
      if (ctx.paneId === null) {
        throw new ToolRefusal(
          'EXECUTOR_ONLY',
          `${toolName} is for the security agent's executor pane. The maestro installs skills with skill_review_install and hands them out with skill_attach.`,
        );
      }
      const pane = callerPane(ctx.paneId);
      if (pane.agentId !== SECURITY_AGENT_ID) {
        throw new ToolRefusal(
          'SECURITY_AGENT_ONLY',
          `${toolName} is reserved for the security agent (agentId=security) — it is the only role that picks its own audit tooling. Ask the maestro for a skill with agent_report needsDecision; it can attach one with skill_attach.`,
        );
      }
      if (pane.missionId) return { pane, missionId: pane.missionId };
      throw new ToolRefusal(
        'NO_MISSION',
        'This pane does not belong to a mission — there is no install budget for it.',
      );
    },

    /** Of the pane's cards, the one that was touched last. */
    currentCardFor: (missionId: string, paneId: string): string | null => {
      const held = state
        .get()
        .boardCards.filter((card) => card.missionId === missionId && card.assigneePaneId === paneId)
        .toSorted((a, b) => b.updatedAt - a.updatedAt);
      return held[0]?.id ?? null;
    },

    /** How often the card has come back from its review. */
    qaRoundTripsOf: (missionId: string, card: Pick<BoardCard, 'activity'> | null | undefined): number => {
      const bugs = state
        .get()
        .boardColumns.find((column) => column.missionId === missionId && columnRole(column) === 'bug');
      const isReturn = (entry: BoardActivityEntry) =>
        activityKind(entry) === 'move' && entry.message === `moved to "${bugs!.title}"`;
      return bugs ? (card?.activity.filter(isReturn).length ?? 0) : 0;
    },

    /** The number of the report that is about to be sent. */
    attemptsOn: (missionId: string, cardId: string | null | undefined): number =>
      1 + (cardId ? state.inbox.inboxList(missionId).filter((report) => report.cardId === cardId).length : 0),
  };
};
