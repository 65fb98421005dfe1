/** The vectors of all workspaces, in a file of their own beside the store. It only grows. */
import { IN_MEMORY, openPrivate } from '../../state/repository/schema.ts';
import { clamp01 } from '../figures.ts';
import type { ContextVectorHit } from '../search/search.ts';
import { Connection } from '../store/connection.ts';
import { WRITE_AHEAD } from '../store/open.ts';
import { VECTOR_DIMS } from './embed.ts';

const TABLES = `
  CREATE TABLE IF NOT EXISTS vec_map (
    rowid INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT NOT NULL, id TEXT NOT NULL, updated_at INTEGER NOT NULL,
    UNIQUE (kind, id)
  );
  CREATE VIRTUAL TABLE IF NOT EXISTS vec_items USING vec0(embedding float[${VECTOR_DIMS}] distance_metric=cosine);
`;

export const vectorDbPathFor = (contextDbPath: string): string =>
  contextDbPath === IN_MEMORY ? IN_MEMORY : `${contextDbPath}.vec`;

interface IndexedRecord {
  kind: ContextVectorHit['kind'];
  id: string;
  updatedAt: number;
}

/** The distance of nothing but zeros to anything is NULL, which sorts first and would read as a perfect match. */
const isZero = (embedding: Float32Array) => embedding.every((value) => value === 0);

const indexOn = (file: Connection) => ({
  /** Tells whether there was anything to store. */
  upsert(kind: ContextVectorHit['kind'], id: string, embedding: Float32Array, updatedAt: number): boolean {
    if (isZero(embedding)) return false;
    file.transaction(() => {
      file.insert('vec_map', { kind, id, updated_at: updatedAt }, ['kind', 'id']);
      // A number is bound as a float, which `vec0` refuses as a row id.
      const rowid = BigInt(file.value('SELECT rowid FROM vec_map WHERE kind = ? AND id = ?', kind, id)!);
      file.run('DELETE FROM vec_items WHERE rowid = ?', rowid);
      file.run('INSERT INTO vec_items (rowid, embedding) VALUES (?, ?)', rowid, embedding);
    });
    return true;
  },

  query(embedding: Float32Array, topK: number): ContextVectorHit[] {
    if (isZero(embedding)) return [];
    return file
      .all<Omit<ContextVectorHit, 'similarity'> & { distance: number }>(
        `SELECT kind, id, distance FROM vec_items JOIN vec_map ON vec_map.rowid = vec_items.rowid
         WHERE embedding MATCH ? AND k = ? ORDER BY distance`,
        embedding,
        BigInt(topK),
      )
      .map(({ distance, ...record }) => ({ ...record, similarity: clamp01(1 - distance) }));
  },

  /** The records that the index does not hold as they are now. */
  missing<R extends IndexedRecord>(records: readonly R[]): R[] {
    const keys = records.map(({ kind, id, updatedAt }) => [kind, id, updatedAt]);
    return file
      .all<{ at: number }>(
        `SELECT key AS at FROM json_each(?) WHERE NOT EXISTS (
           SELECT 1 FROM vec_map WHERE kind = value ->> 0 AND id = value ->> 1 AND updated_at = value ->> 2)`,
        JSON.stringify(keys),
      )
      .map(({ at }) => records[at]!);
  },

  countRows: () => file.value('SELECT count(*) FROM vec_map') ?? 0,
  close: () => file.close(),
});
export type SqliteVecIndex = ReturnType<typeof indexOn>;

export const openSqliteVecIndex = async (
  path: string,
): Promise<{ ok: true; index: SqliteVecIndex } | { ok: false; reason: string }> => {
  try {
    const extension = (await import('sqlite-vec')).getLoadablePath();
    const opened = openPrivate(path, { allowExtension: true }, (db) => {
      db.loadExtension(extension);
      db.enableLoadExtension(false);
      db.exec(`${WRITE_AHEAD}; ${TABLES}`);
    });
    return { ok: true, index: indexOn(new Connection(opened, path, Date.now)) };
  } catch (error) {
    return { ok: false, reason: (error as Error).message };
  }
};
