/** Nothing is deleted by itself: only these two do it, when the person asks. They may hold the event loop. */
import type { Connection } from './connection.ts';
import type { ContextPruneResult, ContextStore } from './contract.ts';
import { bytesOf } from './statistics.ts';

const DAY_MS = 86_400_000;
const CONTEXT_EVENTS_KEEP = 5000;
const CONTEXT_ARTIFACT_BODY_TTL_MS = 180 * DAY_MS;
const CONTEXT_INVALID_FACT_TTL_MS = 180 * DAY_MS;

/** File rows before their parents. */
const TABLES =
  `events pilot_budget recycles briefings files file_graph artifacts episode_files episodes fact_files facts
  blocks workspaces meta retrieval_stats retrieval_missions vector_stats`.split(/\s+/);

export const upkeepStore = (file: Connection) => {
  // It keeps the row ids, which the full-text tables rely on. The file shrinks only when the journal is written back.
  const vacuum = () => file.quietly(() => file.db.exec('VACUUM; PRAGMA wal_checkpoint(TRUNCATE)'));

  return {
    prune({ workspaceId, compact, now }: Parameters<ContextStore['prune']>[0]): ContextPruneResult {
      const removed = file.transaction(() => ({
        events: file.run(
          'DELETE FROM ctx_events WHERE id <= (SELECT id FROM ctx_events ORDER BY id DESC LIMIT 1 OFFSET ?)',
          CONTEXT_EVENTS_KEEP,
        ),
        artifactBodies: file.run(
          `UPDATE ctx_artifacts SET body = '', truncated = 1 WHERE body <> '' AND workspace_id = IFNULL(?, workspace_id)
           AND mission_id IN (SELECT mission_id FROM ctx_episodes WHERE kind = 'mission' AND finished_at < ?)`,
          workspaceId || null,
          now - CONTEXT_ARTIFACT_BODY_TTL_MS,
        ),
        // What a person has struck out of the project's memory would be valid again, as its file still says it.
        facts: file.run(
          `DELETE FROM ctx_facts WHERE workspace_id = IFNULL(?, workspace_id) AND NOT pinned AND invalid_at < ?
           AND NOT (kind = 'memory_item' AND superseded_by IS NULL)`,
          workspaceId || null,
          now - CONTEXT_INVALID_FACT_TTL_MS,
        ),
      }));
      if (compact) vacuum();
      return { ...removed, dbBytes: bytesOf(file) };
    },

    reset(): void {
      file.transaction(() => TABLES.forEach((table) => file.run(`DELETE FROM ctx_${table}`)));
      vacuum();
    },
  };
};
