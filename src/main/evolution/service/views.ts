/** What the screens show, worked out at each call. */
import { type EvolutionCandidate, isBlocking } from '@halvek/shared/domain/evolution/candidate';
import { type AgentLineage, awaitsHuman, isOpen, isPaused } from '@halvek/shared/domain/evolution/genome';
import type {
  AgentEvolutionState,
  AgentEvolutionSummary,
  EvolutionAgentView,
  EvolutionCompareView,
  EvolutionDetailView,
  EvolutionOverview,
  EvolutionVersionView,
  VersionFitness,
} from '@halvek/shared/domain/evolution/views';
import type { EvolutionContext } from '../contract.ts';
import { EvolutionError, found } from '../error.ts';
import { genomeDiff } from '../genome/diff.ts';
import { genomeChanges } from '../genome/identity.ts';
import { metricDeltas, statsOfVersions, type VersionStats } from '../judgement/fitness.ts';
import { generateInsights } from '../judgement/insights.ts';
import { diff, mean, rel } from '../judgement/numbers.ts';
import { detectPatterns } from '../judgement/patterns.ts';

const RECENT_EXECUTIONS = 20;

type AgentStats = ReadonlyMap<string, VersionStats>;

export const stateOf = (
  { now, settings }: EvolutionContext,
  lineage: AgentLineage,
  candidates: readonly EvolutionCandidate[],
  sampleSize: number,
): AgentEvolutionState => {
  if (isPaused(lineage, now())) return 'paused';
  if (candidates.some(isOpen)) return 'evolving';
  return sampleSize < settings().minExecutions ? 'insufficient_evidence' : 'observing';
};

const toVersionFitness = ({ version, metrics, fitness }: VersionStats): VersionFitness => ({
  versionId: version.id,
  metrics,
  fitness,
});

const latest = (times: number[]) => (times.length > 0 ? Math.max(...times) : null);

const differences = ({ version: from }: VersionStats, { version: to }: VersionStats) => ({
  changes: genomeChanges(from.genome, to.genome),
  diff: genomeDiff(from.genome, to.genome),
});

export const createViews = (context: EvolutionContext) => {
  const { repo, collector, settings, agentById } = context;

  const statsOfAgent = (agentId: string): AgentStats => {
    collector.flush();
    return statsOfVersions(repo.listVersions(agentId), (id) => repo.figures.ofVersion(id), settings());
  };
  const pick = (stats: AgentStats, versionId: string) => found(stats.get(versionId), `version ${versionId}`);

  const summaryOf = (
    lineage: AgentLineage,
    stats: AgentStats,
    candidates: readonly EvolutionCandidate[],
  ): AgentEvolutionSummary | null => {
    const { agentId, activeVersionId, pausedUntil, pauseReason } = lineage;
    const active = stats.get(activeVersionId);
    if (!active) return null;
    const { version, rows, metrics, fitness } = active;
    const { name = agentId, shortLabel = agentId.toUpperCase(), accent = '' } = agentById(agentId) ?? {};
    const executionCount = metrics.sampleSize + metrics.unknownCount;
    const state = stateOf(context, lineage, candidates, metrics.sampleSize);
    return {
      agentId,
      name,
      shortLabel,
      accent,
      activeVersion: { id: version.id, label: version.label, status: version.status },
      versionCount: stats.size,
      executionCount,
      openExecutions: rows.length - executionCount,
      fitness,
      state,
      pausedUntil,
      lastExecutionAt: latest([...stats.values()].flatMap((one) => one.rows.at(-1)?.startedAt ?? [])),
      lastEvolutionAt: latest(candidates.map(({ updatedAt }) => updatedAt)),
      parentFitness: stats.get(version.parentVersionId ?? '')?.fitness ?? null,
      awaitingApproval: candidates.filter(awaitsHuman).length,
      pauseReason: state === 'paused' ? pauseReason : null,
    };
  };

  const insightsOf = (lineage: AgentLineage, stats: AgentStats, candidates: readonly EvolutionCandidate[]) =>
    generateInsights({
      lineage,
      versions: stats,
      blocked: candidates
        .filter(({ id, status }) => status === 'REJECTED' && isBlocking(repo.getBenchmarkOfCandidate(id)?.assessment))
        .map(({ id: candidateId, agentId }) => {
          const { events } = repo.listEvents({ agentId, candidateId, limit: 50 });
          return { candidateId, eventIds: events.filter(({ kind }) => kind === 'rejected').map(({ id }) => id) };
        }),
      activePatterns: detectPatterns(repo.figures.ofVersion(lineage.activeVersionId), settings()),
      minExecutions: settings().minExecutions,
    });

  return {
    overview(): EvolutionOverview {
      const { autonomy, enabled, minExecutions } = settings();
      const candidates = repo.listCandidates();
      const lineages = repo.listLineages();
      const stats = new Map(lineages.map(({ agentId }) => [agentId, statsOfAgent(agentId)]));
      const withStatus = (...statuses: string[]) => candidates.filter(({ status }) => statuses.includes(status));

      /** In percent of the parent's, over all that were ever promoted. */
      const meanChange = (read: (side: VersionStats) => number | null) =>
        mean(
          withStatus('PROMOTED', 'ARCHIVED', 'ROLLED_BACK').flatMap(({ agentId, parentVersionId, versionId }) => {
            const [parent, child] = [parentVersionId, versionId].map((id) => stats.get(agentId)?.get(id));
            const change = parent && child ? rel(read(parent), read(child)) : null;
            return change === null ? [] : change * 100;
          }),
        );
      const costChange = meanChange(({ metrics }) => (metrics.sampleSize >= minExecutions ? metrics.avgUsd : null));

      return {
        stats: {
          agentsEvolving: new Set(candidates.filter(isOpen).map(({ agentId }) => agentId)).size,
          evolutions: candidates.length,
          successful: withStatus('PROMOTED', 'ARCHIVED').length,
          rolledBack: withStatus('ROLLED_BACK').length,
          rejected: withStatus('REJECTED').length,
          avgImprovementPct: meanChange(({ fitness }) => fitness.total),
          costReductionPct: diff(costChange, 0),
          awaitingApproval: candidates.filter(awaitsHuman).length,
        },
        agents: lineages.flatMap((lineage) => {
          const own = candidates.filter(({ agentId }) => agentId === lineage.agentId);
          return summaryOf(lineage, stats.get(lineage.agentId)!, own) ?? [];
        }),
        autonomy,
        enabled,
      };
    },

    agent(agentId: string): EvolutionAgentView {
      const lineage = repo.requireLineage(agentId);
      const stats = statsOfAgent(agentId);
      const candidates = repo.listCandidates(agentId);
      return {
        summary: found(summaryOf(lineage, stats, candidates), `agent ${agentId}`),
        lineage,
        versions: Array.from(stats.values(), ({ version }) => version),
        fitnessByVersion: Array.from(stats.values(), toVersionFitness),
        candidates,
        insights: insightsOf(lineage, stats, candidates),
        recentExecutions: repo.listExecutions({ agentId, limit: RECENT_EXECUTIONS }).executions,
      };
    },

    version(versionId: string): EvolutionVersionView {
      const { agentId } = repo.requireVersion(versionId);
      const { version, metrics, fitness } = pick(statsOfAgent(agentId), versionId);
      return {
        version,
        isActive: repo.requireLineage(agentId).activeVersionId === versionId,
        metrics,
        fitness,
        candidateId: repo.listCandidates(agentId).find((one) => one.versionId === versionId)?.id ?? null,
        recentExecutions: repo.listExecutions({ versionId, limit: RECENT_EXECUTIONS }).executions,
      };
    },

    compare(fromVersionId: string, toVersionId: string): EvolutionCompareView {
      const { agentId } = repo.requireVersion(fromVersionId);
      if (repo.requireVersion(toVersionId).agentId !== agentId) {
        throw new EvolutionError('BAD_STATE', 'Only versions of the same agent can be compared.');
      }
      const stats = statsOfAgent(agentId);
      const [from, to] = [pick(stats, fromVersionId), pick(stats, toVersionId)];
      return {
        from: from.version,
        to: to.version,
        fromFitness: toVersionFitness(from),
        toFitness: toVersionFitness(to),
        deltas: metricDeltas(from.metrics, to.metrics),
        fitnessDelta: diff(from.fitness.total, to.fitness.total),
        ...differences(from, to),
      };
    },

    evolutionDetail(candidateId: string): EvolutionDetailView {
      const candidate = repo.requireCandidate(candidateId);
      const { agentId, hypothesisId, parentVersionId, versionId } = candidate;
      const hypothesis = found(repo.getHypothesis(hypothesisId), `hypothesis ${hypothesisId}`);
      const stats = statsOfAgent(agentId);
      const [base, own] = [pick(stats, parentVersionId), pick(stats, versionId)];
      const [before, after] = [base.metrics, own.metrics];
      return {
        candidate,
        hypothesis,
        baseVersion: base.version,
        candidateVersion: own.version,
        ...differences(base, own),
        benchmark: repo.getBenchmarkOfCandidate(candidateId),
        decisions: repo.listDecisions(candidateId),
        impact: after.sampleSize > 0 ? { before, after, deltas: metricDeltas(before, after) } : null,
        events: repo.listEvents({ agentId, candidateId, limit: 200 }).events,
      };
    },

    timeline: repo.listEvents.bind(repo),

    executions(query: Parameters<typeof repo.listExecutions>[0]) {
      collector.flush();
      return repo.listExecutions(query);
    },
  };
};
