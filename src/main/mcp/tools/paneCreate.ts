import { AdapterId, Effort } from '@halvek/shared/domain/adapter';
import { MISSION_ENDED } from '@halvek/shared/domain/mission';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { describePending } from '../kit/panes.ts';
import { defineTool, fail } from '../tool.ts';
import { choosePane, enabledDecisions } from './paneChoice.ts';

const PANE_CREATE_ADAPTER = AdapterId.exclude(['browser']);

const Request = z.object({
  agentId: z.string().optional().describe('An agent of the catalogue; harness_detect lists them'),
  adapter: PANE_CREATE_ADAPTER.optional(),
  model: z.string().optional(),
  effort: Effort.optional(),
  cardId: z
    .string()
    .optional()
    .describe(
      "The board card that the pane is opened for. Pass it whenever the card exists: routing then reads the card's own title and description instead of guessing from the role alone.",
    ),
  missionId: z.string().nullish(),
  cwd: z
    .string()
    .optional()
    .describe(
      "An absolute path, or one relative to the workspace root. A path that does not exist is refused. Default: the mission's worktree when there is one, else the workspace root.",
    ),
});

const RoutedRequest = Request.extend({
  model: z
    .string()
    .optional()
    .describe(
      "Omit it: the decision engine routes the model for each task inside the squad's released pool. Naming one takes this pane out of routing.",
    ),
});

export const paneCreateTool = (kit: ToolKit) => {
  const { state, services } = kit;
  return defineTool({
    name: 'pane_create',
    title: 'Create pane',
    description:
      'Opens a new pane that runs an agent CLI. Open ONE PANE PER TASK: a fresh pane starts at about 40k tokens of context, while one reused across tasks carries every earlier task (670k by the 9th, measured) and re-reads it on every turn. Spawning is free; carrying context is what costs. Refused with INSUFFICIENT_MEMORY, with the numbers and a suggestion, when the host lacks room for another pane: close an idle one and retry.',
    input: services.decisions?.()?.enabled() ? RoutedRequest : Request,
    destructive: true,
    async handler(request, ctx) {
      const workspace = kit.workspaceFor(ctx);
      const { agent, adapter, model, frame, routed } = await choosePane(kit, request, ctx);
      const { decisionLog } = services;
      const record = (paneId: string | null) => {
        const site = kit.paneDecisionSite(ctx, adapter, agent?.id ?? null, paneId);
        if (routed.agent) decisionLog?.recordAgentRouting(site, routed.agent);
        if (routed.model) decisionLog?.recordModelRouting(site, routed.model);
        return site;
      };

      const paneKind = adapter === 'shell' ? 'shell' : 'agent';
      try {
        const decisions = enabledDecisions(kit);
        const memory = decisions && (await kit.safeMemorySnapshot());
        await kit.memoryGate(
          { adapter, model, paneKind },
          decisions && {
            by: decisions,
            site: kit.paneDecisionSite(ctx, adapter, agent?.id ?? null),
            frame: {
              ...frame,
              adapter,
              paneKind,
              agent,
              openPanes: memory?.panes.length ?? null,
              openPaneBytes: memory?.panes.reduce((sum, { rssBytes }) => sum + rssBytes, 0) ?? null,
            },
          },
        );
      } catch (refusal) {
        record(null);
        throw refusal;
      }

      const cwd = request.cwd || (await kit.paneFolderFor(ctx, workspace.path));
      kit.workspaceFor(ctx); // the mission may have been deleted meanwhile
      const { mission } = kit.missionSquadFor(ctx);
      if (mission && MISSION_ENDED.includes(mission.status)) {
        return fail('NO_MISSION', `Mission "${mission.id}" has ended (${mission.status}), so no pane was opened.`);
      }
      const pane = await state.panes.createPane({
        workspaceId: workspace.id,
        adapter,
        agentId: agent?.id ?? null,
        model,
        effort: request.effort,
        cwd,
        missionId: kit.missionIdFor(ctx, request.missionId),
      });
      const site = record(pane.id);
      const wanted = routed.model?.model;
      if (wanted && wanted !== pane.model) {
        const override = { decision: 'which_model', enforcement: 'model_reallocated' } as const;
        decisionLog?.recordEnforcement(site, { ...override, chosen: wanted, replacedWith: pane.model });
      }

      await state.panes.whenPaneReady(pane.id);
      const { id: paneId, label } = pane;
      const opened = { ok: true, paneId, label, adapter: pane.adapter, model: pane.model, cwd: pane.cwd };
      kit.news.settle(paneId); // it rests until it gets work
      const pending = state.panes.pendingPrompt(paneId);
      if (!pending) return { ...opened, needsAnswer: false };
      kit.news.seesQuestion(paneId);
      return {
        ...opened,
        needsAnswer: true,
        ...describePending(pending),
        hint:
          pending.kind === 'password'
            ? 'The executor is asking for a password; only the human types it, in the UI. Wait with pane_wait.'
            : 'The executor came up with a question. Answer with pane_answer BEFORE pane_send — a prompt sent now would be swallowed by the menu and lost.',
      };
    },
  });
};
