import { setTimeout as rest } from 'node:timers/promises';
import { type Connection, LIST } from './connection.ts';
import { type ContextGraphFile, type ContextNeighbour, type ContextStore, GONE, type GraphEdge } from './contract.ts';

/** A large project has 135,000 edges, which lock the file for 2.3 s in one transaction. */
const ROWS_PER_TRANSACTION = 250;
/** Of one file's neighbours, those that are looked at. */
const MOST_NEAR = 200;
const FEW_OTHERS = 12;
/** A name that more files have, such as "index", tells of none. */
const MOST_OF_A_NAME = 3;

export const fileGraphStore = (file: Connection) => {
  /** Writes the rows over those that are there, and only then deletes the others: nothing is missing in between. */
  const replaceRows = async <Row>(
    { table, key, workspaceId }: { table: string; key: (keyof Row & string)[]; workspaceId: string },
    rows: readonly Row[],
    write: (row: Row) => void,
    signal?: AbortSignal,
  ) => {
    const step = async (change: () => void) => {
      const start = performance.now();
      file.transaction(change);
      await rest(performance.now() - start); // whoever else writes to the file finds it free half of the time
      signal?.throwIfAborted();
    };
    const keyOf = (row: Row) => key.map((field) => row[field]).join('\0');
    const wanted = new Set<string>();
    for (let first = 0; first < rows.length; first += ROWS_PER_TRANSACTION) {
      await step(() => {
        for (const row of rows.slice(first, first + ROWS_PER_TRANSACTION)) {
          write(row);
          wanted.add(keyOf(row));
        }
      });
    }
    const pageAfter = (rowid: number) =>
      file.all<Row & { rowid: number }>(
        `SELECT rowid, ${key.join(', ')} FROM ${table} WHERE rowid > ? AND +workspace_id = ? ORDER BY rowid LIMIT ?`,
        rowid,
        workspaceId,
        ROWS_PER_TRANSACTION,
      );
    for (let page = pageAfter(0); page.length > 0; page = pageAfter(page.at(-1)!.rowid)) {
      const gone = page.filter((row) => !wanted.has(keyOf(row)));
      await step(() => gone.forEach(({ rowid }) => file.run(`DELETE FROM ${table} WHERE rowid = ?`, rowid)));
    }
  };

  const setGraphHead = (workspaceId: string, head: string | null) =>
    file.run(
      `INSERT INTO ctx_workspaces (id, path, last_seen_at, file_graph_head, file_graph_at) VALUES (?1, '', ?2, ?3, ?2)
       ON CONFLICT DO UPDATE SET last_seen_at = ?2, file_graph_head = ?3, file_graph_at = ?2`,
      workspaceId,
      file.now(),
      head,
    );

  const fileHashes = (workspaceId: string, paths: readonly string[]): Map<string, string | null> => {
    const rows = file.read([], () =>
      file.all<{ path: string; hash: string | null }>(
        `SELECT path, blob_hash AS hash FROM ctx_files WHERE workspace_id = ? AND path IN ${LIST}`,
        workspaceId,
        JSON.stringify(paths),
      ),
    );
    return new Map(rows.map(({ path, hash }) => [path, hash]));
  };

  return {
    setGraphHead,
    fileHashes,

    upsertWorkspace(id: string, path: string, at: number): void {
      file.insert('ctx_workspaces', { id, path, last_seen_at: at }, ['id']);
    },

    /** The commit whose graph is stored whole. */
    graphHead: (workspaceId: string) =>
      file.read(null, () => file.value<string>('SELECT file_graph_head FROM ctx_workspaces WHERE id = ?', workspaceId)),

    async replaceFileGraph(
      workspaceId: string,
      head: string | null,
      files: readonly ContextGraphFile[],
      edges: readonly GraphEdge[],
      signal?: AbortSignal,
    ): Promise<void> {
      signal?.throwIfAborted();
      setGraphHead(workspaceId, null); // so that a build which is cut off is done again
      const seenAt = file.now();
      const writeFile = ({ path, size, language, blobHash }: ContextGraphFile) => {
        const cells = { workspace_id: workspaceId, path, size, language, blob_hash: blobHash, seen_at: seenAt };
        file.insert('ctx_files', cells, ['workspace_id', 'path']);
      };
      const writeEdge = ({ src, dst, kind, weight }: GraphEdge) =>
        file.run(
          `INSERT INTO ctx_file_graph (workspace_id, src, dst, kind, weight) VALUES (?, ?, ?, ?, ?)
           ON CONFLICT DO UPDATE SET weight = excluded.weight WHERE weight <> excluded.weight`,
          workspaceId,
          src,
          dst,
          kind,
          weight,
        );
      await replaceRows({ table: 'ctx_files', key: ['path'], workspaceId }, files, writeFile, signal);
      await replaceRows(
        { table: 'ctx_file_graph', key: ['src', 'dst', 'kind'], workspaceId },
        edges,
        writeEdge,
        signal,
      );
      setGraphHead(workspaceId, head);
    },

    neighbours: (workspaceId: string, paths: readonly string[], limit: number) =>
      file.read([], () =>
        file.all<ContextNeighbour>(
          `WITH asked AS (SELECT value FROM json_each(?2))
           SELECT path, kind, max(weight) AS weight FROM (
             SELECT dst AS path, kind, weight FROM ctx_file_graph WHERE workspace_id = ?1 AND src IN asked
             UNION ALL
             SELECT src, kind, weight FROM ctx_file_graph INDEXED BY idx_ctx_file_graph_dst
             WHERE workspace_id = ?1 AND dst IN asked
           ) WHERE path NOT IN asked GROUP BY path, kind ORDER BY weight DESC, path, kind LIMIT ?3`,
          workspaceId,
          JSON.stringify(paths),
          limit,
        ),
      ),

    closeNeighbours: (workspaceId: string, paths: readonly string[], limit: number) =>
      file.read([], () =>
        file.all<ContextNeighbour>(
          `WITH asked AS (SELECT value FROM json_each(?2)),
           near AS (
             SELECT path, kind, max(weight) AS weight FROM (
               SELECT dst AS path, kind, weight FROM ctx_file_graph WHERE workspace_id = ?1 AND src IN asked
               UNION ALL
               SELECT src, kind, weight FROM ctx_file_graph INDEXED BY idx_ctx_file_graph_dst
               WHERE workspace_id = ?1 AND dst IN asked
             ) WHERE path NOT IN asked AND (kind = 'import' OR weight > 1)
             GROUP BY path, kind ORDER BY weight DESC, path, kind LIMIT ${MOST_NEAR}
           )
           SELECT path, kind, weight FROM near WHERE (
             SELECT count(*) FROM (
               SELECT DISTINCT src FROM ctx_file_graph WHERE workspace_id = ?1 AND dst = near.path LIMIT ${FEW_OTHERS} + 1
             )
           ) <= ${FEW_OTHERS} ORDER BY weight DESC, path, kind LIMIT ?3`,
          workspaceId,
          JSON.stringify(paths),
          limit,
        ),
      ),

    filesNamed(
      { workspaceId, missionId }: Parameters<ContextStore['filesNamed']>[0],
      names: readonly string[],
    ): string[] {
      if (names.length === 0) return [];
      const lastPart = (path: string) => path.slice(path.lastIndexOf('/') + 1);
      const found = new Map(names.map((name) => [lastPart(name), { name, paths: new Set<string>() }]));
      const graph = 'SELECT group_concat(path, char(10)) FROM ctx_files WHERE workspace_id = ?';
      // The graph is as old as the start of the app, and lacks what lies on the mission's branch.
      const written = `SELECT group_concat(path, char(10)) FROM ctx_episode_files WHERE mode = 'write' AND episode_id IN (
        SELECT id FROM ctx_episodes WHERE workspace_id = ?1 AND (
          mission_id = ?2 OR updated_at > (SELECT file_graph_at FROM ctx_workspaces WHERE id = ?1)
        )
      )`;
      const list = (sql: string, ...values: string[]) =>
        file.read('', () => file.value<string>(sql, ...values) ?? '').split('\n');
      for (const path of [...list(graph, workspaceId), ...list(written, workspaceId, missionId)]) {
        // "Map.Drag.js" is also known as "Map.Drag", and "cart.test.ts" as "cart".
        for (let last = lastPart(path); last; last = last.slice(0, Math.max(0, last.lastIndexOf('.')))) {
          const named = found.get(last);
          if (named && `/${path}`.includes(`/${named.name}`)) named.paths.add(path);
        }
      }
      // Only now, as reading each hash of a large project takes three times as long as the names.
      const hashes = fileHashes(
        workspaceId,
        [...found.values()].flatMap(({ paths }) => [...paths]),
      );
      return [...found.values()].flatMap(({ name, paths }) => {
        const there = [...paths].filter((path) => hashes.get(path) !== GONE);
        const exact = there.filter((path) => lastPart(path).replace(/\.[^.]*$/, '') === lastPart(name));
        const meant = exact.length > 0 ? exact : there;
        return meant.length <= MOST_OF_A_NAME ? meant : [];
      });
    },
  };
};
