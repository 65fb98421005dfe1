import { isModelOption } from '@halvek/shared/domain/modelCatalog';
import type { SquadCreateInput } from '@halvek/shared/ipc/records';
import { agentById } from '../../catalogue/agents.ts';
import { SquadError } from '../core/errors.ts';
import { say } from '../texts.ts';

/** The first thing that is wrong with a squad, in words for the user. */
const squadFault = (squad: SquadCreateInput): string | undefined => {
  const { name, agentIds, maestroAgentId, maestroModel, modelPool, agentModels } = squad;
  if (!name.trim()) return say('squadNeedsName');
  if (agentIds.length === 0) return say('squadNeedsAgent');
  const strangers = agentIds.filter((id) => !agentById(id));
  if (strangers.length > 0) return say('unknownAgents', { agents: strangers.join(', ') });
  if (!agentById(maestroAgentId)) return say('unknownMaestro', { agent: maestroAgentId });

  if (maestroModel !== null && !isModelOption(maestroModel)) return say('unknownMaestroModel', { model: maestroModel });
  const unknown = modelPool.filter((model) => !isModelOption(model));
  if (unknown.length > 0) return say('unknownPoolModels', { models: unknown.join(', ') });
  for (const [agentId, model] of Object.entries(agentModels)) {
    if (!agentIds.includes(agentId)) return say('modelForStranger', { agentId });
    if (!isModelOption(model)) return say('unknownAgentModel', { agentId, model });
  }
  return undefined;
};

export const validateSquad = (squad: SquadCreateInput): void => {
  const fault = squadFault(squad);
  if (fault) throw new SquadError('SQUAD_INVALID', fault);
};
