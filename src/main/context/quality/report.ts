import { ContextEngineGateId, type ContextEngineQuality, ContextEngineQualitySource } from '@halvek/shared/ipc/records';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import { evaluateG1, gate, summarise, unmeasuredGates } from './gates.ts';

/** The calls are those of all workspaces; one that is given narrows only the missions and the corpus. */
export const qualityReport = (store: SqliteContextStore, workspaceId?: string | null): ContextEngineQuality => {
  const rows = store.retrievalQuality();
  const corpus = workspaceId ? store.corpusSize(workspaceId) : store.corpusTotals();
  return {
    overall: {
      ...summarise(rows),
      missions: store.retrievalMissionCount(workspaceId),
      corpusFacts: corpus.facts,
      corpusEpisodes: corpus.episodes,
    },
    bySource: ContextEngineQualitySource.options.flatMap((source) => {
      const own = rows.filter((row) => row.source === source);
      return own.length > 0 ? [{ source, ...summarise(own) }] : [];
    }),
    gates: [
      evaluateG1(rows, store.retrievalMissionCount()),
      ...unmeasuredGates(rows, Math.min(1000, store.status().counts.recycles)),
    ],
  };
};

export const reportWhileOff = (): ContextEngineQuality => ({
  overall: { ...summarise([]), missions: 0, corpusFacts: 0, corpusEpisodes: 0 },
  bySource: [],
  gates: ContextEngineGateId.options.map((id) =>
    gate(id, 'unknown', 'context engine flag is off — nothing is recorded'),
  ),
});
