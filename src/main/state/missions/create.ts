import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Mission } from '@halvek/shared/domain/mission';
import { isModelOption } from '@halvek/shared/domain/modelCatalog';
import { emptyStack } from '@halvek/shared/domain/projectStack';
import type { Squad } from '@halvek/shared/domain/squad';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { MissionCreateInput } from '@halvek/shared/ipc/records';
import { say } from '../texts.ts';

const words = (text: string) => text.split(/\s+/).filter(Boolean);

export const briefToName = (brief: string): string => words(brief).slice(0, 4).join(' ');

export const missionName = (input: Pick<MissionCreateInput, 'name' | 'brief'>, squad: Squad | null): string =>
  input.name?.trim() || briefToName(input.brief) || squad?.name || say('unnamedMission');

interface Surroundings {
  id: string;
  now: number;
  squad: Squad | null;
  workspace: Workspace | undefined;
  maestro: MaestroBackend;
}

/** Choices that name nothing (any more) are left out. */
export const newMission = (
  input: MissionCreateInput,
  { id, now, squad, workspace, maestro }: Surroundings,
): Mission => {
  const figmaSources = new Set(workspace?.figmaSources.map((source) => source.id));
  return {
    id,
    workspaceId: input.workspaceId,
    name: missionName(input, squad),
    mode: input.mode,
    squadId: input.squadId,
    maestro,
    brief: input.brief,
    attachments: input.attachments,
    worktree: null,
    status: 'draft',
    archived: false,
    usd: 0,
    inputTokens: 0,
    outputTokens: 0,
    retiredUsd: 0,
    retiredInputTokens: 0,
    retiredOutputTokens: 0,
    maxUsd: input.maxUsd,
    startedAt: now,
    finishedAt: null,
    summary: null,
    abortedByBudget: false,
    closeAskedAt: null,
    closeConfirmedAt: null,
    unheard: [],
    skillReview: null,
    e2e: input.e2e,
    scheduled: input.scheduled ?? false,
    figmaSourceIds: (input.figmaSourceIds ?? []).filter((sourceId) => figmaSources.has(sourceId)),
    modelPool: (input.modelPool ?? []).filter(isModelOption),
    agentModels: Object.fromEntries(
      Object.entries(input.agentModels ?? {}).filter(([, model]) => isModelOption(model)),
    ),
    stack: input.stack ?? emptyStack(),
    missionUsage: [],
    evidence: [],
    effort: input.effort ?? null,
  };
};
