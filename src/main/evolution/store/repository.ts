import type { DatabaseSync, SQLInputValue as Value, StatementSync } from 'node:sqlite';
import {
  EvolutionBenchmark,
  EvolutionCandidate,
  EvolutionDecision,
  EvolutionEvent,
  EvolutionHypothesis,
  EvolutionMemory,
} from '@halvek/shared/domain/evolution/candidate';
import { AgentEvaluation, AgentExecution } from '@halvek/shared/domain/evolution/execution';
import { AgentLineage, AgentVersion, type EvolutionVersionStatus } from '@halvek/shared/domain/evolution/genome';
import type { z } from 'zod';
import { parseRow } from '../../state/repository/rows.ts';
import { transaction } from '../../state/repository/schema.ts';
import { found } from '../error.ts';
import { Figures } from './figures.ts';
import { EVOLUTION_TABLES } from './tables.ts';

/** How far a page reads beyond its limit, for rows of the same time and damaged ones. */
const PAGE_SLACK = 200;
/** About 2 ms of work. */
const FILL_BATCH = 100;

interface PageQuery {
  agentId?: string | undefined;
  /** Only rows older than this. */
  before?: number | undefined;
  limit: number;
}

export type EvolutionRepository = ReturnType<typeof createEvolutionRepository>;

/** The records of agent evolution in the state file. A row that cannot be read is passed over. */
export const createEvolutionRepository = (db: DatabaseSync) => {
  transaction(db, () => db.exec(EVOLUTION_TABLES));
  const statements = new Map<string, StatementSync>();
  const sql = (text: string) => statements.get(text) ?? statements.set(text, db.prepare(text)).get(text)!;

  const table = <T>(suffix: string, schema: z.ZodType<T>, keysOf: (record: T) => Record<string, Value>) => {
    const name = `evolution_${suffix}`;
    function* read(clause: string, values: Value[]) {
      for (const { data } of sql(`SELECT data FROM ${name} ${clause}`).iterate(...values)) {
        const record = parseRow(schema, data);
        if (record) yield record;
      }
    }
    const write = (verb: string, given: T) => {
      const record = schema.parse(given);
      const cells = { ...keysOf(record), data: JSON.stringify(record) };
      const columns = Object.keys(cells);
      const places = columns.map(() => '?');
      return sql(`${verb} INTO ${name} (${columns.join()}) VALUES (${places.join()})`).run(...Object.values(cells));
    };
    return {
      all: (clause: string, ...values: Value[]) => [...read(clause, values)],
      first: (clause: string, ...values: Value[]) => read(clause, values).find(() => true) ?? null,
      put: (record: T) => void write('INSERT OR REPLACE', record),
      /** false: there is one already. */
      add: (record: T) => write('INSERT OR IGNORE', record).changes > 0,

      /** Newest first. It never ends among rows of the same time, so the next page can begin before its last. */
      page(time: string, filters: Record<string, string | undefined>, { before, limit }: PageQuery) {
        const tests = Object.entries(filters).flatMap(([column, value]): [string, Value][] =>
          value ? [[`${column} = ?`, value]] : [],
        );
        if (before !== undefined) tests.push([`${time} < ?`, before]);
        const where = tests.map(([test]) => test).join(' AND ') || '1';
        const values = [...tests.map(([, value]) => value), limit + PAGE_SLACK];
        const rows: T[] = [];
        for (const row of read(`WHERE ${where} ORDER BY ${time} DESC, rowid DESC LIMIT ?`, values)) {
          if (rows.length >= limit && keysOf(row)[time] !== keysOf(rows.at(-1)!)[time]) return { rows, hasMore: true };
          rows.push(row);
        }
        return { rows, hasMore: false };
      },
    };
  };

  type Owned = { id: string; agentId: string | null };
  const owned = ({ id, agentId }: Owned) => ({ id, agent_id: agentId });
  const created = (row: Owned & { createdAt: number }) => ({ ...owned(row), created_at: row.createdAt });
  const logged = (row: Owned & { at: number }) => ({ ...owned(row), at: row.at });

  const lineages = table('lineages', AgentLineage, (row) => ({ agent_id: row.agentId, updated_at: row.updatedAt }));
  const versions = table('versions', AgentVersion, created);
  const executions = table('executions', AgentExecution, (row) => ({
    ...owned(row),
    version_id: row.versionId,
    pane_id: row.paneId,
    card_id: row.cardId,
    mission_id: row.missionId,
    started_at: row.startedAt,
    open: row.outcome === null ? 1 : 0,
  }));
  const events = table('events', EvolutionEvent, (row) => ({ ...logged(row), candidate_id: row.candidateId }));
  const hypotheses = table('hypotheses', EvolutionHypothesis, owned);
  const candidates = table('candidates', EvolutionCandidate, created);
  const benchmarks = table('benchmarks', EvolutionBenchmark, (row) => ({ id: row.id, candidate_id: row.candidateId }));
  const decisions = table('decisions', EvolutionDecision, (row) => ({ ...logged(row), candidate_id: row.candidateId }));
  const memories = table('memories', EvolutionMemory, logged);
  const evaluations = table('evaluations', AgentEvaluation, (row) => ({ ...created(row), version_id: row.versionId }));

  const figures = new Figures();
  /** A row that is written meanwhile moves to the end, and is met again. */
  function* executionBatches() {
    const next = sql(`SELECT rowid, data FROM evolution_executions WHERE rowid > ? ORDER BY rowid LIMIT ${FILL_BATCH}`);
    for (let rows = next.all(0); rows.length > 0; rows = next.all(rows.at(-1)!.rowid!)) {
      yield rows.flatMap(({ data }) => parseRow(AgentExecution, data) ?? []);
    }
  }

  const getLineage = (agentId: string) => lineages.first('WHERE agent_id = ?', agentId);
  const getVersion = (id: string) => versions.first('WHERE id = ?', id);
  const getCandidate = (id: string) => candidates.first('WHERE id = ?', id);
  const OLDEST_FIRST = 'ORDER BY created_at, rowid';

  return {
    transaction: <T>(change: () => T) => transaction(db, change),
    /** Whole only after `loadFigures`. */
    figures,
    loadFigures: () => figures.fill(executionBatches()),

    getLineage,
    requireLineage: (agentId: string) => found(getLineage(agentId), `agent ${agentId} (no evidence recorded yet)`),
    listLineages: () => lineages.all('ORDER BY agent_id'),
    putLineage: lineages.put,

    getVersion,
    requireVersion: (id: string) => found(getVersion(id), `version ${id}`),
    listVersions: (agentId: string) => versions.all(`WHERE agent_id = ? ${OLDEST_FIRST}`, agentId),
    putVersion(version: AgentVersion): void {
      if (versions.add(version)) return;
      throw new Error(`evolution version ${version.id} already exists: versions are immutable (use setVersionStatus)`);
    },
    setVersionStatus(id: string, status: EvolutionVersionStatus, at: number): void {
      const update = `UPDATE evolution_versions
        SET data = json_set(data, '$.status', ?, '$.statusChangedAt', CAST(? AS INTEGER)) WHERE id = ?`;
      if (sql(update).run(status, at, id).changes === 0) throw new Error(`evolution version ${id} not found`);
    },

    getExecution: (id: string) => executions.first('WHERE id = ?', id),
    putExecution(execution: AgentExecution): void {
      executions.put(execution);
      figures.put(execution);
    },
    listExecutions(query: PageQuery & { versionId?: string | undefined }) {
      const filters = { agent_id: query.agentId, version_id: query.versionId };
      const { rows, hasMore } = executions.page('started_at', filters, query);
      return { executions: rows, hasMore };
    },
    listOpenExecutions: () => executions.all('WHERE open = 1 ORDER BY started_at, rowid'),
    latestExecutionOf: (paneId: string, cardId: string | null) =>
      executions.first('WHERE pane_id = ? AND card_id IS ? ORDER BY started_at DESC, rowid DESC', paneId, cardId),

    appendEvent: events.put,
    listEvents(query: PageQuery & { candidateId?: string }) {
      const { rows, hasMore } = events.page('at', { agent_id: query.agentId, candidate_id: query.candidateId }, query);
      return { events: rows, hasMore };
    },

    getHypothesis: (id: string) => hypotheses.first('WHERE id = ?', id),
    putHypothesis: hypotheses.put,

    getCandidate,
    requireCandidate: (id: string) => found(getCandidate(id), `candidate ${id}`),
    listCandidates: (agentId?: string) =>
      agentId ? candidates.all(`WHERE agent_id = ? ${OLDEST_FIRST}`, agentId) : candidates.all(OLDEST_FIRST),
    putCandidate: candidates.put,

    /** The one that was written last. */
    getBenchmarkOfCandidate: (id: string) => benchmarks.first('WHERE candidate_id = ? ORDER BY rowid DESC', id),
    putBenchmark: benchmarks.put,

    appendDecision: decisions.put,
    listDecisions: (candidateId: string) => decisions.all('WHERE candidate_id = ? ORDER BY at, seq', candidateId),
    appendMemory: memories.put,
    listMemories: (agentId: string) => memories.all('WHERE agent_id = ? ORDER BY at, seq', agentId),
    putEvaluation: evaluations.put,
    listEvaluations: (versionId: string) => evaluations.all(`WHERE version_id = ? ${OLDEST_FIRST}`, versionId),

    /** Only the first version that a pane gets counts. */
    markDelivered: (paneId: string, versionId: string, at: number): boolean =>
      sql('INSERT OR IGNORE INTO evolution_deliveries VALUES (?, ?, ?)').run(paneId, versionId, at).changes > 0,
    deliveredVersionOf: (paneId: string) =>
      (sql('SELECT version_id FROM evolution_deliveries WHERE pane_id = ?').get(paneId)?.version_id ?? null) as
        | string
        | null,
  };
};
