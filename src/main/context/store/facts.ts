import { randomUUID } from 'node:crypto';
import type { SQLInputValue } from 'node:sqlite';
import type { ContextFact, ContextFactKind } from '@halvek/shared/domain/contextEngine/knowledge';
import { tokenisePaths } from '../search/tokens.ts';
import { columnsOf, type Connection, LIST, listOf, where } from './connection.ts';
import type { FactFilter, FactPatch, NewFact } from './contract.ts';
import { storedList } from './storedList.ts';

const COLUMNS = columnsOf(`id workspaceId missionId kind subject statement tagsJson source sourceRef paneId confidence
  pinned validFrom invalidAt supersededBy createdAt updatedAt`);
type Row = Omit<ContextFact, 'tags' | 'files' | 'pinned'> & { tagsJson: string; pinned: number };

const IS_STALE = `EXISTS (SELECT 1 FROM ctx_fact_files ref JOIN ctx_files graph
  ON graph.workspace_id = ctx_facts.workspace_id AND graph.path = ref.path
  WHERE ref.fact_id = ctx_facts.id AND instr(ref.blob_hash, graph.blob_hash) = 0)`;

const matching = (filter: FactFilter) => {
  const { workspaceId, missionId, kind, paneIds, includeInvalid, paths, ofNoFile, staleOnly } = filter;
  return where({
    // The plus keeps SQLite off the indexes that begin with the workspace: the few facts of some files are found faster.
    [paths?.length ? '+workspace_id = ?' : 'workspace_id = ?']: workspaceId,
    '(+mission_id = ? OR +mission_id IS NULL)': missionId,
    'kind = ?': kind,
    [`pane_id IN ${LIST}`]: listOf(paneIds),
    "paths_text = ''": ofNoFile,
    'invalid_at IS NULL': !includeInvalid,
    [`id IN (SELECT fact_id FROM ctx_fact_files WHERE path IN ${LIST})`]: listOf(paths),
    [IS_STALE]: staleOnly,
  });
};

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

/** Such a fact no longer holds once the file has moved, whatever is in it. */
const tellsPlace = ({ kind, subject, statement }: ContextFact, from: string, to: string) =>
  kind === 'command' ||
  [from, ...(nameOf(from) === nameOf(to) ? [] : [nameOf(from)])].some((name) =>
    `${subject}\n${statement}`.includes(name),
  );

export const factStore = (file: Connection) => {
  const filesOf = ({ id, workspaceId }: Pick<Row, 'id' | 'workspaceId'>) =>
    file
      .all<{ path: string; blobHash: string | null; stale: number | null }>(
        `SELECT ref.path, ref.blob_hash AS blobHash, instr(ref.blob_hash, graph.blob_hash) = 0 AS stale
         FROM ctx_fact_files ref LEFT JOIN ctx_files graph ON graph.workspace_id = ? AND graph.path = ref.path
         WHERE ref.fact_id = ? ORDER BY ref.path`,
        workspaceId,
        id,
      )
      .map((ref) => ({ ...ref, stale: ref.stale === 1 }));

  const select = (rest: string, ...values: SQLInputValue[]): ContextFact[] =>
    file.all<Row>(`SELECT ${COLUMNS} FROM ctx_facts ${rest}`, ...values).map(({ tagsJson, pinned, ...row }) => ({
      ...row,
      tags: storedList<string>(tagsJson),
      pinned: pinned !== 0,
      files: filesOf(row),
    }));
  const byId = (id: string) => select('WHERE id = ?', id)[0] ?? null;

  const findFacts = (filter: FactFilter) =>
    file.read([], () => {
      const { sql, values } = matching(filter);
      const order = `ORDER BY ${filter.pinnedFirst ? 'pinned DESC, ' : ''}updated_at DESC, id`;
      return select(`${sql} ${order} LIMIT ? OFFSET ?`, ...values, filter.limit, filter.offset ?? 0);
    });

  return {
    findFacts,

    listFacts(filter: FactFilter) {
      const { sql, values } = matching(filter);
      const total = file.read(0, () => file.value(`SELECT count(*) FROM ctx_facts ${sql}`, ...values) ?? 0);
      return { facts: findFacts(filter), total };
    },

    /** All that holds of a kind, pinned facts first. There may be thousands, so only what tells them apart. */
    statementsOf: (workspaceId: string, kind: ContextFactKind) =>
      file.read([], () =>
        file.all<Pick<Row, 'id' | 'sourceRef' | 'statement'>>(
          `SELECT ${columnsOf('id sourceRef statement')} FROM ctx_facts
           WHERE workspace_id = ? AND kind = ? AND invalid_at IS NULL ORDER BY pinned DESC, updated_at DESC, id`,
          workspaceId,
          kind,
        ),
      ),

    struckOut: (workspaceId: string) =>
      file.read([], () =>
        file.all<Pick<Row, 'subject' | 'sourceRef' | 'statement'>>(
          `SELECT ${columnsOf('subject sourceRef statement')} FROM ctx_facts WHERE workspace_id = ?
           AND kind = 'memory_item' AND invalid_at IS NOT NULL AND superseded_by IS NULL ORDER BY updated_at DESC, id`,
          workspaceId,
        ),
      ),

    getFact: (id: string) => file.read(null, () => byId(id)),

    /** The latest valid fact of a key. With `missionId`, only among those of just that mission, or of none. */
    findActiveFact: (workspaceId: string, kind: ContextFactKind, subject: string, missionId?: string | null) =>
      file.read(null, () => {
        const [latest] = select(
          `INDEXED BY idx_ctx_facts_key WHERE workspace_id = ? AND kind = ? AND subject = ? AND invalid_at IS NULL
           AND (? OR mission_id IS ?) ORDER BY updated_at DESC, rowid DESC LIMIT 1`,
          workspaceId,
          kind,
          subject,
          Number(missionId === undefined),
          missionId ?? null,
        );
        return latest ?? null;
      }),

    /** All that ever said just this, also those that hold no longer; the latest first. */
    factsSaying: (workspaceId: string, kind: ContextFactKind, statement: string) =>
      file.read([], () =>
        select(
          // The plus keeps SQLite off the order of a workspace's facts: it would read them all for each statement.
          'WHERE +workspace_id = ? AND kind = ? AND statement = ? ORDER BY updated_at DESC, rowid DESC LIMIT 100',
          workspaceId,
          kind,
          statement,
        ),
      ),

    /** The files of which a valid fact has seen a version. */
    filesOfFacts: (workspaceId: string) =>
      file.read([], () =>
        file
          .all<{ path: string }>(
            `SELECT DISTINCT path FROM ctx_fact_files JOIN ctx_facts ON id = fact_id
             WHERE workspace_id = ? AND invalid_at IS NULL AND blob_hash IS NOT NULL`,
            workspaceId,
          )
          .map(({ path }) => path),
      ),

    /**
     * Facts go with their files, by former name and new one. One that tells where its file lies keeps the former name, too:
     * so it is to be checked while no file has that, and holds again when the user goes back to a branch that has it.
     */
    renameFactFiles(workspaceId: string, renamed: ReadonlyMap<string, string>): void {
      for (const [from, to] of renamed) {
        const facts = select(
          `WHERE +workspace_id = ? AND id IN (SELECT fact_id FROM ctx_fact_files WHERE path = ?)`,
          workspaceId,
          from,
        );
        for (const fact of facts) {
          const hasVersion = fact.files.some(({ path, blobHash }) => path === from && blobHash !== null);
          file.transaction(() => {
            if (hasVersion && tellsPlace(fact, from, to)) {
              file.run('INSERT OR IGNORE INTO ctx_fact_files (fact_id, path) VALUES (?, ?)', fact.id, to);
            } else {
              file.run(
                'UPDATE OR IGNORE ctx_fact_files SET path = ? WHERE fact_id = ? AND path = ?',
                to,
                fact.id,
                from,
              );
              file.run('DELETE FROM ctx_fact_files WHERE fact_id = ? AND path = ?', fact.id, from);
            }
            const paths = filesOf(fact).map(({ path }) => path);
            file.run('UPDATE ctx_facts SET paths_text = ? WHERE id = ?', tokenisePaths(paths), fact.id);
          });
        }
      }
    },

    /** The file had these versions, too, while the fact held for it. */
    addFileVersions(factId: string, path: string, versions: readonly string[]): void {
      for (const version of versions) {
        file.run(
          `UPDATE ctx_fact_files SET blob_hash = blob_hash || ' ' || ?1
           WHERE fact_id = ?2 AND path = ?3 AND instr(blob_hash, ?1) = 0`,
          version,
          factId,
          path,
        );
      }
    },

    insertFact: ({ id = randomUUID(), files, ...fact }: NewFact): ContextFact =>
      file.transaction(() => {
        const at = file.now();
        file.insert('ctx_facts', {
          id,
          workspace_id: fact.workspaceId,
          mission_id: fact.missionId,
          kind: fact.kind,
          subject: fact.subject,
          statement: fact.statement,
          tags_json: JSON.stringify(fact.tags),
          paths_text: tokenisePaths(files.map(({ path }) => path)),
          source: fact.source,
          source_ref: fact.sourceRef,
          pane_id: fact.paneId,
          confidence: fact.confidence,
          pinned: Number(fact.pinned),
          valid_from: fact.validFrom,
          invalid_at: fact.invalidAt,
          superseded_by: fact.supersededBy,
          created_at: at,
          updated_at: at,
        });
        for (const { path, blobHash } of files) {
          file.insert('ctx_fact_files', { fact_id: id, path, blob_hash: blobHash }, ['fact_id', 'path']);
        }
        return byId(id)!;
      }),

    supersedeFact(oldId: string, newId: string, at: number): void {
      file.run(
        'UPDATE ctx_facts SET invalid_at = ?, updated_at = ?, superseded_by = ? WHERE id = ?',
        at,
        at,
        newId,
        oldId,
      );
    },

    updateFact(id: string, patch: FactPatch): ContextFact | null {
      const fact = byId(id);
      if (!fact || Object.values(patch).every((value) => value === undefined)) return fact;
      const { pinned = fact.pinned, confidence = fact.confidence, invalidAt = fact.invalidAt } = patch;
      file.run(
        'UPDATE ctx_facts SET pinned = ?, confidence = ?, invalid_at = ?, updated_at = ? WHERE id = ?',
        Number(pinned),
        confidence,
        invalidAt,
        file.now(),
        id,
      );
      return byId(id);
    },
  };
};
