/** Chooses from an agent's history the cards on which two of its versions are compared. */
import { randomUUID } from 'node:crypto';
import type { BenchmarkCase, BenchmarkCaseSet } from '@halvek/shared/domain/evolution/candidate';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { BenchmarkTask } from '../../state/evolutionFeed/taskOf.ts';
import { exact, isKnown, median } from '../judgement/numbers.ts';
import { failedSecurity } from '../judgement/patterns.ts';

/** Work that took this many times the usual cost, time or deliveries is an edge case. */
const EDGE_FACTOR = 1.5;

/** Task and notes are never stored. */
export type PlannedCase = BenchmarkCase & { task: BenchmarkTask; failureNotes: string[] };

interface CaseSources {
  rows: readonly AgentExecution[];
  /** The executions that show the failure to be mended. */
  executionIds: readonly string[];
  perSet: number;
  taskOf: (cardId: string) => BenchmarkTask | null;
}

const failureNotesOf = (row: AgentExecution, task: BenchmarkTask): string[] => [
  ...(row.failureCategory ? [`Outcome: ${row.outcome} (${row.failureCategory}).`] : []),
  ...(row.qaFailed > 0 ? [`QA rejected the delivery ${row.qaFailed} time(s).`] : []),
  ...(row.securityFailed > 0 ? [`The security gate failed it ${row.securityFailed} time(s).`] : []),
  ...task.notes.slice(-5),
];

const unusual = (rows: readonly AgentExecution[]) => {
  const usual = (key: 'usd' | 'durationMs') => median(rows.flatMap((row) => row[key] || [])) ?? Infinity;
  const [usd, durationMs] = [usual('usd'), usual('durationMs')];
  const score = (row: AgentExecution) =>
    exact(Math.max(row.usd / usd, (row.durationMs ?? 0) / durationMs, row.retries && row.retries + 1));
  return rows.filter((row) => score(row) >= EDGE_FACTOR).sort((a, b) => score(b) - score(a));
};

/** A card gives at most one case: the first set that takes it keeps it. */
export const buildCases = ({ rows, executionIds, perSet, taskOf }: CaseSources): PlannedCase[] => {
  const closed = rows.filter((row) => isKnown(row) && row.cardId).sort((a, b) => b.startedAt - a.startedAt);
  const byId = new Map(closed.map((row) => [row.id, row]));
  const pools: [BenchmarkCaseSet, AgentExecution[]][] = [
    ['security', closed.filter(failedSecurity)],
    ['failure', executionIds.flatMap((id) => byId.get(id) ?? [])],
    ['regression', closed.filter(({ outcome }) => outcome === 'success')],
    ['edge', unusual(closed)],
  ];

  const usedCards = new Set<string | null>();
  return pools.flatMap(([set, pool]) => {
    const cases: PlannedCase[] = [];
    for (const row of pool) {
      if (cases.length === perSet) break;
      const task = !usedCards.has(row.cardId) && taskOf(row.cardId!);
      if (!task) continue;
      usedCards.add(row.cardId);
      cases.push({
        id: randomUUID(),
        set,
        title: task.title,
        source: { kind: 'execution', id: row.id, note: row.failureCategory ?? row.outcome },
        baseline: null,
        candidate: null,
        task,
        failureNotes: set === 'regression' ? [] : failureNotesOf(row, task),
      });
    }
    return cases;
  });
};
