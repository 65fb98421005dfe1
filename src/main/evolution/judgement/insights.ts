/** A few sentences on how an agent has fared, each with the runs that show it. */
import type { EvidenceRef, EvolutionInsight } from '@halvek/shared/domain/evolution/candidate';
import type { AgentLineage } from '@halvek/shared/domain/evolution/genome';
import { roundHalfUp } from '@halvek/shared/values';
import type { VersionStats } from './fitness.ts';
import { diff, exact, isKnown, rel, wholePercent } from './numbers.ts';
import type { PatternReport } from './patterns.ts';

const SUB_SCORES = ['reliability', 'quality', 'efficiency', 'security', 'autonomy'] as const;
const DRIFT_PCT = 10;

interface InsightInput {
  lineage: AgentLineage;
  /** By id, oldest first. */
  versions: ReadonlyMap<string, VersionStats>;
  /** For each candidate that was rejected with a blocking flag, the events that say so. */
  blocked: readonly { candidateId: string; eventIds: readonly string[] }[];
  activePatterns: PatternReport;
  minExecutions: number;
}

type Found = Omit<EvolutionInsight, 'id' | 'agentId'> & { key: string };

const fmt = (value: number) => roundHalfUp(value, 1).toFixed(1);
const runRef = (id: string): EvidenceRef => ({ kind: 'execution', id, note: null });

/** The last three known runs of each. */
const sampleRefs = (...sides: VersionStats[]) =>
  sides.flatMap(({ rows }) => {
    const refs: EvidenceRef[] = [];
    for (let i = rows.length - 1; i >= 0 && refs.length < 3; i--)
      if (isKnown(rows[i]!)) refs.unshift(runRef(rows[i]!.id));
    return refs;
  });

function* sinceBaseline(baseline: VersionStats, active: VersionStats): Generator<Found> {
  const [from, to] = [baseline.fitness.total, active.fitness.total];
  if (baseline === active || from === null || to === null) return;
  const evidence = sampleRefs(baseline, active);
  const { label } = baseline.version;
  const points = exact(Math.abs(to - from));
  const totals = `${fmt(from)} → ${fmt(to)}`;
  const key = 'since-baseline';
  if (points < 1) yield { key, kind: 'info', message: `Fitness is unchanged since ${label} (${totals}).`, evidence };
  else {
    const message = `Fitness ${to > from ? 'rose' : 'fell'} ${fmt(points)} points since ${label} (${totals} on ${active.version.label}).`;
    yield { key, kind: to > from ? 'strength' : 'regression', message, evidence };
  }

  const { name, rise } = SUB_SCORES.map((one) => ({
    name: one,
    rise: exact(diff(baseline.fitness[one], active.fitness[one]) ?? 0),
  })).reduce((best, one) => (one.rise > best.rise ? one : best));
  if (rise >= 1) {
    const message = `Biggest source of improvement since ${label}: ${name} +${fmt(rise)} points.`;
    yield { key: 'biggest-gain', kind: 'strength', message, evidence };
  }
}

const DRIFTS = [
  ['avgUsd', 'Cost', (usd: number) => `$${roundHalfUp(usd, 2).toFixed(2)}`],
  ['avgTokens', 'Tokens', (tokens: number) => String(Math.round(tokens))],
] as const;

function* drifts(parent: VersionStats, active: VersionStats, minExecutions: number): Generator<Found> {
  if (Math.min(parent.metrics.sampleSize, active.metrics.sampleSize) < minExecutions) return;
  for (const [metric, name, shown] of DRIFTS) {
    const [from, to] = [parent.metrics[metric], active.metrics[metric]];
    const change = rel(from, to) ?? 0;
    if (exact(Math.abs(change) * 100) < DRIFT_PCT) continue;
    yield {
      key: `drift-${metric}`,
      kind: change > 0 ? 'weakness' : 'strength',
      message: `${name} per run ${change > 0 ? 'up' : 'down'} ${wholePercent(Math.abs(change))} vs ${parent.version.label} (${shown(from!)} → ${shown(to!)}).`,
      evidence: sampleRefs(parent, active),
    };
  }
}

function* bestEver(versions: Iterable<VersionStats>, active: VersionStats): Generator<Found> {
  const best = [...versions].reduce((a, b) => ((b.fitness.total ?? -1) > (a.fitness.total ?? -1) ? b : a));
  if (exact(diff(active.fitness.total, best.fitness.total) ?? 0) < 1) return;
  yield {
    key: 'best-ever',
    kind: 'opportunity',
    message: `${best.version.label} scored ${fmt(best.fitness.total!)} — higher than the active ${active.version.label} (${fmt(active.fitness.total!)}). A rollback may be worth considering.`,
    evidence: sampleRefs(best, active),
  };
}

function* findAll({ lineage, versions, blocked, activePatterns, minExecutions }: InsightInput): Generator<Found> {
  const active = versions.get(lineage.activeVersionId);
  if (!active) return;
  const baseline = versions.get(lineage.baselineVersionId);
  const parent = versions.get(active.version.parentVersionId ?? '');
  if (baseline) yield* sinceBaseline(baseline, active);
  if (parent) yield* drifts(parent, active, minExecutions);
  yield* bestEver(versions.values(), active);

  yield {
    key: 'rejected-by-regression',
    kind: 'info',
    message: `${blocked.length} ${blocked.length === 1 ? 'candidate was' : 'candidates were'} rejected because the benchmark measured a regression — the active version was protected.`,
    evidence: blocked.flatMap(({ candidateId, eventIds }) =>
      eventIds.map((id): EvidenceRef => ({ kind: 'event', id, note: candidateId })),
    ),
  };

  const { top, sampleSize } = activePatterns;
  if (!top) return;
  yield {
    key: `pattern-${top.key}`,
    kind: 'weakness',
    message: `${top.occurrences} of ${sampleSize} runs (${wholePercent(top.share)}) on ${active.version.label}: ${top.label}.`,
    evidence: top.executionIds.slice(0, 5).map(runRef),
  };
}

/** Nothing is said without evidence. */
export const generateInsights = (input: InsightInput): EvolutionInsight[] => {
  const { agentId } = input.lineage;
  return [...findAll(input)]
    .filter(({ evidence }) => evidence.length > 0)
    .map(({ key, ...insight }) => ({ id: `${agentId}:${key}`, agentId, ...insight }));
};
