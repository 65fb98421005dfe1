/** Gives each tracked agent its first version, and follows what the catalogue says of it. */
import { randomUUID } from 'node:crypto';
import {
  type AgentGenome,
  type AgentLineage,
  type AgentVersion,
  nextVersionLabel,
  UNTRACKED_AGENT_IDS,
} from '@halvek/shared/domain/evolution/genome';
import type { Pane } from '@halvek/shared/domain/pane';
import type { Agent } from '@halvek/shared/domain/squad';
import type { EvolutionView } from '../../state/evolutionFeed/attach.ts';
import { genomeFromAgent, genomeHash } from '../genome/identity.ts';
import type { Ledger } from '../service/ledger.ts';
import type { EvolutionRepository } from '../store/repository.ts';

type Options = Pick<EvolutionView, 'agentById' | 'now'> & { repo: EvolutionRepository; ledger: Ledger };

export type Lineages = ReturnType<typeof createLineages>;

export const createLineages = ({ repo, ledger, agentById, now }: Options) => {
  /** The catalogue does not change while the app runs. */
  const checkedAgents = new Set<string>();

  const trackedAgent = (id: string | null | undefined) =>
    id && !UNTRACKED_AGENT_IDS.includes(id) ? agentById(id) : undefined;

  /** Stores the agent's next version. One from the catalogue is in force at once. */
  const addVersion = (
    agentId: string,
    genome: AgentGenome,
    origin: AgentVersion['origin'],
    parent: AgentVersion | null,
  ): AgentVersion => {
    const at = now();
    const version: AgentVersion = {
      id: randomUUID(),
      agentId,
      ...nextVersionLabel(repo.listVersions(agentId), parent, origin),
      parentVersionId: parent?.id ?? null,
      origin,
      status: origin === 'evolution' ? 'DRAFT' : 'PROMOTED',
      genome,
      genomeHash: genomeHash(genome),
      createdAt: at,
      statusChangedAt: at,
    };
    repo.putVersion(version);
    return version;
  };

  const seed = (agent: Agent): AgentLineage => {
    const { id: versionId, agentId, createdAt } = addVersion(agent.id, genomeFromAgent(agent), 'baseline', null);
    const lineage = {
      agentId,
      baselineVersionId: versionId,
      activeVersionId: versionId,
      pausedUntil: null,
      pauseReason: null,
      createdAt,
      updatedAt: createdAt,
    };
    repo.putLineage(lineage);
    const message = `Baseline v1.0 recorded from the current catalog definition of ${agent.name}.`;
    ledger.append({ agentId, versionId, kind: 'baseline_seeded', actor: 'system', message });
    ledger.changed('lineage', agentId, agentId);
    return lineage;
  };

  /** An evolved version stays active whatever the catalogue says, and a definition that was seen before is no news. */
  const followCatalogue = (agent: Agent, lineage: AgentLineage): AgentLineage => {
    const genome = genomeFromAgent(agent);
    const hash = genomeHash(genome);
    const versions = repo.listVersions(agent.id);
    const active = versions.find(({ id }) => id === lineage.activeVersionId);
    if (active?.origin !== 'baseline' && active?.origin !== 'catalog_update') return lineage;
    if (versions.some((version) => version.genomeHash === hash)) return lineage;

    const { id: versionId, label, createdAt } = addVersion(agent.id, genome, 'catalog_update', active);
    repo.setVersionStatus(active.id, 'ARCHIVED', createdAt);
    const updated = { ...lineage, activeVersionId: versionId, updatedAt: createdAt };
    repo.putLineage(updated);
    ledger.append({
      agentId: agent.id,
      versionId,
      kind: 'catalog_updated',
      actor: 'system',
      message: `The app's catalog definition of ${agent.name} changed: recorded as ${label} (was ${active.label}).`,
      data: { fromVersionId: active.id },
    });
    ledger.changed('version', agent.id, versionId);
    return updated;
  };

  const ensureLineage = (agentId: string): AgentLineage | null => {
    const agent = trackedAgent(agentId);
    if (!agent) return null;
    const stored = repo.getLineage(agentId);
    if (stored && checkedAgents.has(agentId)) return stored;
    const lineage = ledger.atomically(() => (stored ? followCatalogue(agent, stored) : seed(agent)));
    checkedAgents.add(agentId);
    return lineage;
  };

  return {
    addVersion,
    activeVersion(agentId: string): AgentVersion | null {
      const lineage = ensureLineage(agentId);
      return lineage && repo.getVersion(lineage.activeVersionId);
    },
    /** The agent of a pane whose work is tracked. */
    agentOf: (pane: Pane | null): Agent | undefined =>
      pane?.engine === 'real' && pane.adapter !== 'shell' && pane.adapter !== 'browser'
        ? trackedAgent(pane.agentId)
        : undefined,
  };
};
