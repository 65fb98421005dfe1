import { type Query, useQuery } from '../../kit/index.ts';
import { useEvolution } from './store.ts';

/** Read again whenever the selected agent has changed. */
export const useAgentQuery = <T>(key: string | null, fetcher: () => Promise<T>): Query<T> =>
  useQuery(
    key,
    fetcher,
    useEvolution(({ agentRev }) => agentRev),
  );

/** Asks nothing unless there are two versions. */
export const useComparison = (fromVersionId: string | undefined, toVersionId: string | undefined) =>
  useAgentQuery(
    fromVersionId && toVersionId && fromVersionId !== toVersionId ? `compare:${fromVersionId}:${toVersionId}` : null,
    () => evu.evolution.compare({ fromVersionId: fromVersionId!, toVersionId: toVersionId! }),
  );
