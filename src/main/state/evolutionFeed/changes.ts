import type { EvolutionChanged } from '@halvek/shared/domain/evolution/views';

export type EvolutionChange = Pick<EvolutionChanged, 'kind' | 'agentId' | 'id'>;

/** One notice for a burst: it names what the changes share, and lists what they touched. */
export const mergeEvolutionChanges = (changes: readonly EvolutionChange[], at: number): EvolutionChanged => {
  const [first] = changes;
  if (!first) throw new Error('mergeEvolutionChanges: empty burst');
  const shared = (key: 'agentId' | 'id') => (changes.every((change) => change[key] === first[key]) ? first[key] : null);
  return {
    kind: first.kind,
    agentId: shared('agentId'),
    id: shared('id'),
    at,
    kinds: [...new Set(changes.map(({ kind }) => kind))],
    agentIds: [...new Set(changes.flatMap(({ agentId }) => agentId ?? []))],
  };
};
