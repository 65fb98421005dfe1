import { sum } from '../figures.ts';
import type { TermCounts } from '../search/match.ts';
import type { Connection } from './connection.ts';
import type { ContextFtsHit, FtsTable } from './contract.ts';
import { FULL_TEXT, type FullText } from './schema.ts';

/** The index knows no workspaces, so more of its best are read than are wanted. */
const SURPLUS = 4;

const rankOf = ({ base, columns }: FullText) =>
  `bm25(${base}_fts, ${Object.values(columns)
    .map(({ weight }) => weight)
    .join(', ')})`;

export const fullTextStore = (file: Connection) => {
  /** The index ranks and cuts alone, which is twice as fast as looking up the row of every match. */
  const bestOfAll = (index: FullText, match: string, limit: number) =>
    file.all<ContextFtsHit & { workspaceId: string }>(
      `SELECT id, workspace_id AS workspaceId, bm25 FROM (
         SELECT rowid AS found, ${rankOf(index)} AS bm25 FROM ${index.base}_fts(?) ORDER BY bm25, rowid LIMIT ?
       ) CROSS JOIN ${index.base} base ON base.rowid = found ORDER BY bm25, found`,
      match,
      limit,
    );

  const bestOfWorkspace = (index: FullText, match: string, workspaceId: string, limit: number) =>
    file.all<ContextFtsHit>(
      `SELECT id, ${rankOf(index)} AS bm25
       FROM ${index.base}_fts(?) CROSS JOIN ${index.base} base ON base.rowid = ${index.base}_fts.rowid
       WHERE +workspace_id = ? ORDER BY bm25, base.rowid LIMIT ?`,
      match,
      workspaceId,
      limit,
    );

  return {
    /** Over all kinds of records and all workspaces, as their index. */
    countTerms: (terms: readonly string[]): TermCounts =>
      file.read({ records: 0, holding: new Map() }, () => {
        const indexes = Object.values(FULL_TEXT);
        const holding = (term: string) =>
          sum(indexes.map(({ base }) => file.value(`SELECT count(*) FROM ${base}_fts(?)`, `"${term}"`) ?? 0));
        return {
          records: sum(indexes.map(({ base }) => file.value(`SELECT max(rowid) FROM ${base}`) ?? 0)), // about as many
          holding: new Map(terms.map((term) => [term, holding(term)])),
        };
      }),

    ftsQuery: (table: FtsTable, match: string, workspaceId: string, limit: number): ContextFtsHit[] =>
      file.read([], () => {
        const best = match.trim() ? bestOfAll(FULL_TEXT[table], match, SURPLUS * limit) : [];
        const own = best.filter((row) => row.workspaceId === workspaceId).slice(0, limit);
        const isCrowdedOut = own.length < limit && best.length === SURPLUS * limit;
        return isCrowdedOut
          ? bestOfWorkspace(FULL_TEXT[table], match, workspaceId, limit)
          : own.map(({ id, bm25 }) => ({ id, bm25 }));
      }),
  };
};
