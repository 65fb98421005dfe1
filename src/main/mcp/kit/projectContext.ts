/** The context engine as tools may use it: while it works, and an executor only up to its budget. */
import { isAbsolute, relative, resolve, sep } from 'node:path';
import {
  CONTEXT_BLOCK_LIMITS,
  type ContextBlock,
  ContextBlockLabel,
} from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import type { AppState } from '../../state/index.ts';
import type { ToolCallContext } from '../tool.ts';
import type { ContextEngineForTools } from '../tools/contextPorts.ts';
import { ToolRefusal } from './refusal.ts';

export const PROJECT_BLOCK_LABELS = ContextBlockLabel.options.filter((label) => label.startsWith('project:'));
export const MISSION_BLOCK_LABELS = ContextBlockLabel.options.filter((label) => label.startsWith('mission:'));

export const contextGuards = (state: Pick<AppState, 'contextFeed'>, engine: ContextEngineForTools | null) => {
  /** The engine, when it works. */
  const contextGuard = (): ContextEngineForTools => {
    if (!engine) {
      throw new ToolRefusal(
        'CONTEXT_DEGRADED',
        'The context engine is unavailable — do not call context_* tools again this session.',
      );
    }
    const { degraded, error } = engine.status();
    if (!degraded) return engine;
    throw new ToolRefusal(
      'CONTEXT_DEGRADED',
      `The context engine is degraded (${error || 'unknown error'}) — do not call context_* tools again this session; use the app's existing flow instead.`,
    );
  };

  return {
    contextGuard,

    /** What goes with a text of the project's memory, for its reader to know what of it is wrong. */
    struckOutOf: (workspaceId: string, text: string) => {
      const markedAsWrong = engine?.struckOut(workspaceId, text) ?? [];
      if (markedAsWrong.length === 0) return {};
      const hint =
        'The user has struck out what markedAsWrong lists: do not rely on it, although the memory still has it.';
      return { markedAsWrong, hint };
    },

    pilotBudgetGuard: ({ paneId }: ToolCallContext): void => {
      if (paneId === null || !engine) return;
      const used = engine.store.pilotCharsUsed(paneId);
      const budget = engine.settings.pilotSearchCharBudget;
      if (used < budget) return;
      throw new ToolRefusal(
        'CONTEXT_BUDGET_EXHAUSTED',
        `You have already pulled ${used} of the ${budget} characters allowed per pane via context_search/context_file_notes. Ask the maestro for more with agent_report — it can call context_search itself and paste what you need into pane_send.`,
      );
    },

    /** Books what an executor was given, and tells what is left; null for others. */
    recordPilotChars: ({ paneId }: ToolCallContext, chars: number): number | null => {
      if (paneId === null || !engine) return null;
      return Math.max(0, engine.settings.pilotSearchCharBudget - engine.store.addPilotChars(paneId, chars));
    },

    /** What the work of the pane is measured by, as its last briefing said. */
    acceptanceForPane: (paneId: string | null): string[] => {
      try {
        return (paneId && engine?.store.latestBriefingForPane?.(paneId)?.request.task.acceptance) || [];
      } catch {
        return []; // only an advice is poorer then
      }
    },

    liveContextFor: async ({ missionId }: ToolCallContext): Promise<ContextLiveContext | null> => {
      try {
        return missionId === null ? null : await state.contextFeed.contextLive(missionId);
      } catch {
        return null; // the mission has just gone
      }
    },

    readBlock: (workspaceId: string, missionId: string | null, label: ContextBlockLabel): ContextBlock => {
      const context = engine ?? contextGuard();
      const ofProject = label.startsWith('project:');
      const owner = ofProject ? null : missionId;
      if (!ofProject && owner === null) {
        throw new ToolRefusal(
          'NO_MISSION',
          `"${label}" is mission-scoped — call context_block_read from a session with a mission identity.`,
        );
      }
      const stored = context.store.getBlock(workspaceId, owner, label);
      if (stored) return stored;
      if (ofProject) {
        const section = label.slice('project:'.length);
        return {
          id: '',
          workspaceId,
          missionId: null,
          label,
          description: `Mirrors PROJECT.md's ${section} section — use project_memory_note to edit it.`,
          value: '',
          limit: CONTEXT_BLOCK_LIMITS[label],
          readOnly: true,
          source: 'project_md',
          updatedAt: 0,
        };
      }
      const created = context.appendBlock({ workspaceId, missionId: owner, label, text: '', source: 'maestro' });
      if ('block' in created) return created.block;
      throw new ToolRefusal(
        'NO_BLOCK',
        `Unknown block label "${label}" — call context_block_read to see the valid ones.`,
      );
    },
  };
};

export const pickBlock = ({ label, value, limit, readOnly, description, updatedAt }: ContextBlock) => ({
  label,
  value,
  limit,
  readOnly,
  description,
  updatedAt,
});

/** undefined for a path outside of the workspace. */
export const workspaceRelativePath = (workspacePath: string, path: string): string | undefined => {
  const short = relative(workspacePath, resolve(workspacePath, path));
  return short === '..' || short.startsWith(`..${sep}`) || isAbsolute(short) ? undefined : short.replaceAll(sep, '/');
};

export const recycleMessage = (contextTokens: number, limit: number, rotationsLeft: number): string =>
  `CONTEXT RECYCLE REQUIRED — your context is ${contextTokens} tokens, over the ${limit} limit; every further turn re-reads all of it. Before continuing: (1) append every decision, open thread or plan change not yet on the board to the mission notes with context_block_append(label "mission:notes"); (2) call maestro_yield. The app restarts you from a compiled brief (board, plan, mission notes, live panes) — executor panes keep running. You have ${rotationsLeft} rotations before pane_wait_any refuses.`;

export const requireMission = ({ missionId }: ToolCallContext, tool: string): string => {
  if (missionId !== null) return missionId;
  throw new ToolRefusal(
    'NO_MISSION',
    `${tool} needs a mission identity — call it from a maestro session with an active mission.`,
  );
};
