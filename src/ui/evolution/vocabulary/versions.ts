/** Finds things in an agent's view. */
import type { EvolutionCandidate } from '@halvek/shared/domain/evolution/candidate';
import type { AgentLineage, AgentVersion } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAgentView as View, VersionFitness } from '@halvek/shared/domain/evolution/views';
import type { Lookup } from '../texts.ts';

type Id = string | null | undefined;
type Linked = Pick<AgentVersion, 'id' | 'parentVersionId'>;

export const versionOf = ({ versions }: View, id: Id): AgentVersion | undefined =>
  versions.find((one) => one.id === id);

export const labelOf = (view: View, id: Id): string => versionOf(view, id)?.label ?? '?';

export const parentOf = (view: View, id: Id) => versionOf(view, versionOf(view, id)?.parentVersionId);

export const fitnessOf = ({ fitnessByVersion }: View, id: Id): VersionFitness | undefined =>
  fitnessByVersion.find(({ versionId }) => versionId === id);

export const totalOf = (view: View, id: Id) => fitnessOf(view, id)?.fitness.total ?? null;

export const candidateOfVersion = ({ candidates }: View, id: Id): EvolutionCandidate | undefined =>
  candidates.find(({ versionId }) => versionId === id);

/** The version, its parent, and so on. Links that loop are cut. */
export const ancestry = <Version extends Linked>(versions: readonly Version[], id: Id): Version[] => {
  const chain: Version[] = [];
  const find = (wanted: Id) => versions.find((one) => one.id === wanted);
  for (let next = find(id); next && !chain.includes(next); next = find(next.parentVersionId)) chain.push(next);
  return chain;
};

export const lineageIds = (versions: readonly Linked[], activeId: string): Set<string> =>
  new Set(ancestry(versions, activeId).map(({ id }) => id));

/** Whether a rollback may lead to this version: the service judges by the same rule. */
export const isRollbackTarget = ({ id, status }: AgentVersion, lineage: AgentLineage): boolean =>
  id !== lineage.activeVersionId &&
  (id === lineage.baselineVersionId || status === 'PROMOTED' || status === 'ARCHIVED');

export interface Standing {
  status: AgentVersion['status'];
  active?: boolean;
  onLineage?: boolean;
}

export const standingOf = ({ versions, lineage }: View, { id, status }: AgentVersion): Standing => ({
  status,
  active: id === lineage.activeVersionId,
  onLineage: lineageIds(versions, lineage.activeVersionId).has(id),
});

export const statusWord = (t: Lookup, { status, active, onLineage }: Standing): string =>
  t(`evolution.status.${active ? 'ACTIVE' : status === 'ARCHIVED' && onLineage ? 'ARCHIVED_LINEAGE' : status}`);
