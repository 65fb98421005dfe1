/** Whether and how vectors take part in a search. None of their failures reaches a caller. */
import { setImmediate as yieldToLoop } from 'node:timers/promises';
import { lazy } from '../../common/lazy.ts';
import { evaluateG1 } from '../quality/gates.ts';
import type { ContextSearchQuality, ContextVectorRuntime } from '../search/search.ts';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import { embedText } from './embed.ts';
import { openSqliteVecIndex, type SqliteVecIndex, vectorDbPathFor } from './vecIndex.ts';

const SYNC_LIMIT = 500;
const EMBEDDINGS_AT_A_TIME = 25;

export const createVectorSignal = (store: SqliteContextStore, dbPath: string, openIndex = openSqliteVecIndex) => {
  /** Tried once in a run. */
  const ensureVectorIndex = lazy(async () => {
    const opened = await Promise.try(openIndex, vectorDbPathFor(dbPath)).catch(() => null);
    if (opened?.ok) return opened.index;
    store.recordVectorCounter('vector.unavailable');
    return null;
  });

  const syncVectorIndex = async (index: SqliteVecIndex, workspaceId: string) => {
    const latest = { workspaceId, limit: SYNC_LIMIT };
    const facts = store.findFacts(latest).map(({ id, updatedAt, subject, statement, tags }) => {
      return { kind: 'fact' as const, id, updatedAt, parts: [subject, statement, ...tags] };
    });
    const episodes = store.listEpisodes(latest).map(({ id, updatedAt, title, description, summary }) => {
      return { kind: 'episode' as const, id, updatedAt, parts: [title, description, summary ?? ''] };
    });
    let written = 0;
    try {
      for (const { kind, id, parts, updatedAt } of index.missing([...facts, ...episodes])) {
        if (!index.upsert(kind, id, embedText(parts.join(' ')), updatedAt)) continue;
        if (++written % EMBEDDINGS_AT_A_TIME === 0) await yieldToLoop();
      }
    } catch {
      // What is written stays, and the next search goes on from there.
    }
    store.recordVectorCounter('vector.indexed', written);
  };

  return {
    async vectorRuntime(mode: ContextVectorRuntime['mode'], workspaceId: string): Promise<ContextVectorRuntime | null> {
      if (mode === 'on' && evaluateG1(store.retrievalQuality(), store.retrievalMissionCount()).state !== 'open')
        return null;
      const index = await ensureVectorIndex();
      if (!index) return null;
      await syncVectorIndex(index, workspaceId);
      const query = (text: string, topK: number) => {
        store.recordVectorCounter('vector.queries');
        try {
          return index.query(embedText(text), topK);
        } catch {
          return []; // the text alone ranks then
        }
      };
      return { mode, query };
    },

    count({ shadowReordered, shadowNewCandidates, blended }: NonNullable<ContextSearchQuality['vector']>): void {
      store.recordVectorCounter('vector.shadowReordered', Number(shadowReordered));
      store.recordVectorCounter('vector.shadowNewCandidates', shadowNewCandidates);
      store.recordVectorCounter('vector.blended', Number(blended));
    },

    close: async () => (await ensureVectorIndex.ifAsked())?.close(),
  };
};
