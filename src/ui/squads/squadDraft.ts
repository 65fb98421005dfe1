/** A custom squad while it is being written. */
import type { Effort } from '@halvek/shared/domain/adapter';
import type { Recipe, Squad } from '@halvek/shared/domain/squad';
import type { SquadCreateInput } from '@halvek/shared/ipc/records';
import type { Catalog } from '@halvek/shared/ipc/snapshot';
import { toggled } from '@halvek/shared/values';
import { withinPool } from './models.ts';

export interface SquadDraft {
  name: string;
  outcome: string;
  description: string;
  briefTemplate: string;
  agentIds: readonly string[]; // as they were chosen
  maestroModel: string | null; // null: the app's default
  modelPool: readonly string[]; // empty: every model
  agentModels: Readonly<Record<string, string>>;
  agentEfforts: Readonly<Record<string, Effort>>;
}

export const draftOf = (base: Squad | null, name: string, catalog: Catalog | null): SquadDraft => {
  const draft: SquadDraft = {
    name,
    outcome: base?.outcome ?? '',
    description: base?.description ?? '',
    briefTemplate: base?.briefTemplate ?? '',
    agentIds: base?.agentIds ?? [],
    maestroModel: base?.maestroModel ?? null,
    modelPool: base?.modelPool ?? [],
    agentModels: base?.agentModels ?? {},
    agentEfforts: base?.agentEfforts ?? {},
  };
  // An agent that this version no longer has could not be seen here, and the squad never be saved again.
  const gone = catalog ? draft.agentIds.filter((id) => !catalog.agents.some((agent) => agent.id === id)) : [];
  return gone.reduce(toggleAgent, draft);
};

/** The table with the entry, or without it for null. */
export const withEntry = <T>(table: Readonly<Record<string, T>>, key: string, value: T | null): Record<string, T> => {
  const { [key]: _, ...others } = table;
  return value === null ? others : { ...others, [key]: value };
};

/** An agent leaves with its own model and effort. */
export const toggleAgent = (draft: SquadDraft, agentId: string): SquadDraft => ({
  ...draft,
  agentIds: toggled(draft.agentIds, agentId),
  agentModels: draft.agentIds.includes(agentId) ? withEntry(draft.agentModels, agentId, null) : draft.agentModels,
  agentEfforts: draft.agentIds.includes(agentId) ? withEntry(draft.agentEfforts, agentId, null) : draft.agentEfforts,
});

export const togglePoolModel = (draft: SquadDraft, model: string): SquadDraft => {
  const modelPool = toggled(draft.modelPool, model);
  return { ...draft, modelPool, agentModels: withinPool(draft.agentModels, modelPool) };
};

/** The catalogue's recipes for these agents, and how many of them are gates. */
export const recipesFor = (agentIds: readonly string[], catalog: Catalog | null) => {
  const recipes = catalog?.recipes.filter(({ agentId }) => agentIds.includes(agentId)) ?? [];
  return { recipes, gates: recipes.filter(({ taskType }) => taskType === 'review').length };
};

export const squadRecord = (
  draft: SquadDraft,
  maestroAgentId: string,
  { recipes, gates }: { recipes: readonly Recipe[]; gates: number },
): SquadCreateInput => ({
  name: draft.name.trim(),
  outcome: draft.outcome.trim(),
  description: draft.description.trim(),
  maestroAgentId,
  agentIds: [...draft.agentIds],
  recipeIds: recipes.map(({ id }) => id),
  briefTemplate: draft.briefTemplate,
  tier: 'free',
  expectedPanes: draft.agentIds.length,
  gates,
  maestroModel: draft.maestroModel,
  modelPool: [...draft.modelPool],
  agentModels: draft.agentModels,
  agentEfforts: draft.agentEfforts,
});
