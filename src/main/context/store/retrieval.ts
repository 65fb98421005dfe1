/** How well retrieval serves: sums that are raised in place, never a row for each call. */
import { emptyHistogram, SCORE_HISTOGRAM_BUCKETS, withScores } from '../figures.ts';
import { columnsOf, type Connection, where } from './connection.ts';
import type { ContextRetrievalCall, ContextRetrievalRollup, ContextVectorCounter } from './contract.ts';
import { storedList } from './storedList.ts';

const histogramOf = (json: unknown) => {
  const counts = storedList<number>(json);
  return counts.length === SCORE_HISTOGRAM_BUCKETS ? counts : emptyHistogram();
};

export const retrievalStore = (file: Connection) => ({
  retrievalQuality: (): ContextRetrievalRollup[] =>
    file.read([], () =>
      file
        .all<Omit<ContextRetrievalRollup, 'scoreHistogram'> & { scoreHistJson: string }>(
          `SELECT ${columnsOf('source corpusBucket total empty underfilled staleDropped scoreHistJson updatedAt')}
           FROM ctx_retrieval_stats ORDER BY source, corpus_bucket`,
        )
        .map(({ scoreHistJson, ...row }) => ({ ...row, scoreHistogram: histogramOf(scoreHistJson) })),
    ),

  /** Missions that have retrieved from a warm corpus. */
  retrievalMissionCount: (workspaceId?: string | null) =>
    file.read(0, () => {
      const { sql, values } = where({ 'workspace_id = ?': workspaceId });
      return file.value(`SELECT count(*) FROM ctx_retrieval_missions ${sql}`, ...values) ?? 0;
    }),

  recordRetrieval: ({ source, corpusBucket, workspaceId, missionId, ...call }: ContextRetrievalCall) =>
    file.quietly(() => {
      const stored = file.value<string>(
        'SELECT score_hist_json FROM ctx_retrieval_stats WHERE source = ? AND corpus_bucket = ?',
        source,
        corpusBucket,
      );
      file.run(
        `INSERT INTO ctx_retrieval_stats
           (source, corpus_bucket, total, empty, underfilled, stale_dropped, score_hist_json, updated_at)
         VALUES (?1, ?2, 1, ?3, ?4, ?5, ?6, ?7)
         ON CONFLICT DO UPDATE SET total = total + 1, empty = empty + ?3, underfilled = underfilled + ?4,
           stale_dropped = stale_dropped + ?5, score_hist_json = ?6, updated_at = ?7`,
        source,
        corpusBucket,
        Number(call.empty),
        Number(call.underfilled),
        call.staleDropped,
        JSON.stringify(withScores(histogramOf(stored), call.scores)),
        file.now(),
      );
      if (corpusBucket !== 'warm' || !missionId || !workspaceId) return;
      file.run('INSERT OR IGNORE INTO ctx_retrieval_missions VALUES (?, ?, ?)', missionId, workspaceId, file.now());
    }),

  recordVectorCounter(counter: string, delta = 1): void {
    if (delta === 0) return;
    file.quietly(() =>
      file.run(
        `INSERT INTO ctx_vector_stats (counter, value, updated_at) VALUES (?1, ?2, ?3)
         ON CONFLICT DO UPDATE SET value = value + ?2, updated_at = ?3`,
        counter,
        delta,
        file.now(),
      ),
    );
  },

  vectorStats: () =>
    file.read([], () =>
      file.all<ContextVectorCounter>(
        `SELECT ${columnsOf('counter value updatedAt')} FROM ctx_vector_stats ORDER BY counter`,
      ),
    ),
});
