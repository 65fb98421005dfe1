import { isModelOption } from '@halvek/shared/domain/modelCatalog';
import type { SquadCreateInput } from '@halvek/shared/ipc/records';
import { agentById } from '../../catalogue/agents.ts';
import { SquadError } from '../core/errors.ts';

/** The first thing that is wrong with a squad, in words for the user. */
const squadFault = (squad: SquadCreateInput): string | undefined => {
  const { name, agentIds, maestroAgentId, maestroModel, modelPool, agentModels } = squad;
  if (!name.trim()) return 'o squad precisa de um nome';
  if (agentIds.length === 0) return 'o squad precisa de pelo menos um agente';
  const strangers = agentIds.filter((id) => !agentById(id));
  if (strangers.length > 0) return `agentes desconhecidos: ${strangers.join(', ')}`;
  if (!agentById(maestroAgentId)) return `maestro desconhecido: ${maestroAgentId}`;

  if (maestroModel !== null && !isModelOption(maestroModel)) return `modelo de maestro desconhecido: ${maestroModel}`;
  const unknown = modelPool.filter((model) => !isModelOption(model));
  if (unknown.length > 0) return `modelos desconhecidos no pool: ${unknown.join(', ')}`;
  for (const [agentId, model] of Object.entries(agentModels)) {
    if (!agentIds.includes(agentId)) return `modelo para agente fora do squad: ${agentId}`;
    if (!isModelOption(model)) return `modelo desconhecido para o agente ${agentId}: ${model}`;
  }
  return undefined;
};

export const validateSquad = (squad: SquadCreateInput): void => {
  const fault = squadFault(squad);
  if (fault) throw new SquadError('SQUAD_INVALID', fault);
};
