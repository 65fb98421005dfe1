/** The built-in roles, teams, recipes and skills: the same on every machine, and never stored. */
import { accentFor } from '@halvek/adapters/specs';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { findModelOption } from '@halvek/shared/domain/modelCatalog';
import type { Agent } from '@halvek/shared/domain/squad';
import { AGENTS } from './agents.ts';
import { RECIPES } from './recipes.ts';
import { SKILLS } from './skills.ts';
import { SQUADS } from './squads.ts';

export const CATALOG = { agents: AGENTS, squads: SQUADS, recipes: RECIPES, skills: SKILLS };

/** The roles as this machine can run them: our own agent program takes those whose program is missing. */
export const resolveEffectiveCatalog = (
  agents: readonly Agent[],
  isUsable: (adapter: AdapterId) => boolean,
): Agent[] => {
  if (!isUsable('evu')) return [...agents];
  return agents.map((agent) => {
    if (isUsable(agent.adapter)) return agent;
    const model = findModelOption(agent.model)?.tier === 'frontier' ? 'evu-max' : 'evu-core';
    return { ...agent, adapter: 'evu', model, accent: accentFor('evu') };
  });
};
