import type { Connection } from './connection.ts';
import type { ContextFtsHit, FtsTable } from './contract.ts';
import { FULL_TEXT, type FullText } from './schema.ts';

/** The index ranks alone; base rows are read in that order, and only until enough are of the workspace. */
const queryOf = ({ base, columns }: FullText) => {
  const weights = Object.values(columns).map(({ weight }) => weight);
  return `SELECT base.id, ranked.bm25 FROM (
      SELECT rowid AS base_row, bm25(${base}_fts, ${weights.join(', ')}) AS bm25
      FROM ${base}_fts WHERE ${base}_fts MATCH ? ORDER BY bm25, rowid LIMIT -1
    ) ranked CROSS JOIN ${base} base ON base.rowid = ranked.base_row WHERE +base.workspace_id = ? LIMIT ?`;
};

export const fullTextStore = (file: Connection) => ({
  ftsQuery: (table: FtsTable, match: string, workspaceId: string, limit: number) =>
    file.read([], () =>
      match.trim() ? file.all<ContextFtsHit>(queryOf(FULL_TEXT[table]), match, workspaceId, limit) : [],
    ),
});
