/** How an executor is heard: its reports wait for the maestro. */
import { missionStopped } from '@halvek/shared/domain/mission';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import { CATALOG } from '../../catalogue/catalogue.ts';
import type { JudgedReport } from '../../decisions/contract.ts';
import { ReportStatus, type SuggestedNextAction } from '../../state/inbox/entry.ts';
import type { ToolKit } from '../kit/index.ts';
import { say } from '../texts.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';

const Report = z.object({
  status: ReportStatus,
  summary: text(1, 4000),
  cardId: z.string().optional().describe('The card that the report is about'),
  needsDecision: text(2000).optional().describe('The question that the maestro must answer before you can go on'),
});
type Report = z.infer<typeof Report>;

export const reportTools = (kit: ToolKit) => {
  const { state } = kit;

  /** An opinion must never cost the report. */
  const suggestNextAction = async (report: Report, ctx: ToolCallContext): Promise<SuggestedNextAction | null> => {
    const judge = kit.services.reportJudge?.();
    if (!judge || ctx.missionId === null) return null;
    const { status, summary } = report;
    const cardId = report.cardId ?? null;
    const pane = state.panes.findPane(ctx.paneId);
    const card = state.board.findBoardCard(cardId);
    const adapter = pane?.adapter ?? 'claude';
    const agentId = pane?.agentId ?? null;
    const judged: JudgedReport = {
      ...kit.missionSquadFor(ctx),
      catalogAgents: CATALOG.agents,
      adapter,
      current: { model: pane?.model ?? null, agentId },
      evaluation: {
        status,
        summary,
        needsDecision: report.needsDecision ?? null,
        qaRoundTrips: kit.qaRoundTripsOf(ctx.missionId, card),
        attempts: kit.attemptsOn(ctx.missionId, cardId),
      },
      task: {
        title: card?.title ?? '',
        description: card?.description ?? '',
        cardId,
        taskType: null,
        acceptance: kit.acceptanceForPane(ctx.paneId),
      },
      constraints: { usableAdapters: [], defaultAdapter: null },
    };
    try {
      const site = kit.paneDecisionSite(ctx, adapter, agentId, ctx.paneId);
      return await judge.suggestNextAction(judged, { ...site, cardId });
    } catch (error) {
      console.error('[agent_report] no opinion on the report:', error);
      return null;
    }
  };

  return [
    defineTool({
      name: 'agent_report',
      title: 'Report to the maestro',
      description:
        'Wakes the maestro up and tells it how your work stands; it does not read your terminal. Report done when a card is finished, failed when you give up, progress for a milestone that others wait for, and blocked the moment you are stuck, with your question in `needsDecision` when the maestro must decide. Before you report done in a git repository, COMMIT the files that were made, changed or deleted for your card, each by name, and nothing else, nor what lies in .evu/: what is not committed is not merged. Keep the summary short and factual: what was done, and how it was validated.',
      input: Report,
      callers: 'pilot',
      async handler(report, ctx) {
        const { paneId } = ctx;
        if (paneId === null) {
          return fail(
            'EXECUTOR_ONLY',
            'agent_report is for executor panes — the maestro reads reports with mission_inbox.',
          );
        }
        const missionId = kit.boardMissionFor(ctx);
        const { status, summary, cardId, needsDecision } = report;
        const isOnMission = state.get().boardCards.some((card) => card.id === cardId && card.missionId === missionId);
        if (cardId !== undefined && !isOnMission) {
          return fail(
            'NO_CARD',
            `Board card "${cardId}" does not exist on your mission's board — omit cardId or pass one from board_read.`,
          );
        }

        const suggestedNextAction = (await suggestNextAction(report, { ...ctx, missionId })) ?? undefined;
        const entry = state.inbox.inboxPush({ ...report, missionId, paneId, suggestedNextAction });
        if (status !== 'progress') kit.news.settle(paneId);
        const isWaiting = status === 'blocked' || Boolean(needsDecision);
        if (isWaiting) {
          const { paneLabel } = entry;
          const what = needsDecision?.trim() || summary.trim();
          state.notify(say('needsDecision', { paneLabel, what }), 'warn', {
            missionId,
            paneId,
            ...(cardId && { cardId }),
          });
          const spoken = say(needsDecision ? 'needsDecisionSpoken' : 'stuckSpoken', { paneLabel, what });
          state.announceVoice(missionId, spoken, 'warn');
        }
        const mission = state.missions.findMission(missionId);
        if (mission && missionStopped(mission)) {
          const hint = `The mission is ${mission.status}. The maestro reads this when it goes on: end your turn, and wait for it.`;
          return { ok: true, reportId: entry.id, delivered: false, hint };
        }
        return {
          ok: true,
          reportId: entry.id,
          delivered: true,
          hint: isWaiting
            ? 'The maestro has been woken up. Stay idle and wait for its pane_send / pane_answer; do not guess the decision yourself.'
            : 'Report delivered to the maestro.',
        };
      },
    }),
  ];
};
