import type { EvolutionContext } from '../contract.ts';
import { genomeFromAgent } from '../genome/identity.ts';
import { deliveryBlock } from '../genome/profile.ts';

/**
 * The profile that goes before the maestro's first message to a pane. `commit` is due once the pane has taken that, also
 * when there is no text: a version that is promoted later must not reach a pane in the middle of its work.
 */
export const overlayForPane = (context: EvolutionContext, paneId: string) => {
  const { repo, lineages, settings, paneById, now } = context;
  const agent = lineages.agentOf(paneById(paneId));
  if (!settings().enabled || !agent || repo.deliveredVersionOf(paneId)) return null;
  const version = lineages.activeVersion(agent.id);
  if (!version) return null;
  const memories = repo.listMemories(agent.id);
  return {
    text: deliveryBlock({ agentName: agent.name, version, catalogGenome: genomeFromAgent(agent), memories }),
    hasRole: version.genome.systemPrompt.trim() !== agent.systemPrompt.trim(),
    commit: () => repo.markDelivered(paneId, version.id, now()),
  };
};
