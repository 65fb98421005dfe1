import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionContext } from '../contract.ts';
import { genomeFromAgent } from '../genome/identity.ts';
import { deliveryBlock } from '../genome/profile.ts';

/**
 * Those of the pane's own project, without the promotions that a rollback has undone: each would still tell the agent to
 * do what was taken back.
 */
const lessonsFor = ({ repo }: EvolutionContext, active: AgentVersion, workspaceId: string) => {
  const inForce = new Set<string>();
  for (let version: AgentVersion | null = active; version && !inForce.has(version.id);) {
    inForce.add(version.id);
    version = version.parentVersionId ? repo.getVersion(version.parentVersionId) : null;
  }
  return repo
    .listMemories(active.agentId)
    .filter((lesson) => lesson.workspaceId === workspaceId)
    .filter(({ result, toVersionId }) => result !== 'promoted' || inForce.has(toVersionId));
};

/**
 * The profile that goes before the maestro's first message to a pane. `commit` is due once the pane has taken that, also
 * when there is no text: a version that is promoted later must not reach a pane in the middle of its work.
 */
export const overlayForPane = (context: EvolutionContext, paneId: string) => {
  const { repo, lineages, settings, paneById, now } = context;
  const pane = paneById(paneId);
  const agent = lineages.agentOf(pane);
  if (!settings().enabled || !pane || !agent || repo.deliveredVersionOf(paneId)) return null;
  const version = lineages.activeVersion(agent.id);
  if (!version) return null;
  const memories = lessonsFor(context, version, pane.workspaceId);
  return {
    text: deliveryBlock({ agentName: agent.name, version, catalogGenome: genomeFromAgent(agent), memories }),
    hasRole: version.genome.systemPrompt.trim() !== agent.systemPrompt.trim(),
    commit: () => repo.markDelivered(paneId, version.id, now()),
  };
};
