/** Agent evolution over its sample, for the fake bridge. Decisions change the sample. */
import type { EvolutionDecision, EvolutionInsight } from '@halvek/shared/domain/evolution/candidate';
import {
  EvolutionMetricKey,
  METRIC_HIGHER_IS_BETTER,
  type MetricDelta,
} from '@halvek/shared/domain/evolution/execution';
import {
  type AgentLineage,
  type AgentVersion,
  awaitsHuman,
  GENOME_FIELD_APPROVAL,
  type GenomeDiffEntry,
  type GenomeDiffLine,
  GenomeField,
  genomeFieldValue,
  isOpen,
} from '@halvek/shared/domain/evolution/genome';
import { applyEvolutionSettingsPatch, EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { AgentEvolutionSummary } from '@halvek/shared/domain/evolution/views';
import { AGENTS, benchmarkOf, createEvolutionSample, hypothesisOf } from './evolutionSample.ts';
import { type FakeBridge, refuse, type Replies } from './fakeBridge.ts';

/** Line against line, which is enough for the sample. */
const diffOf = (from: AgentVersion, to: AgentVersion): GenomeDiffEntry[] =>
  GenomeField.options.flatMap((field) => {
    const linesOf = ({ genome }: AgentVersion) =>
      [genomeFieldValue(genome, field) ?? []]
        .flat()
        .flatMap((item) => (typeof item === 'string' ? item.split('\n') : []));
    const [before, after] = [linesOf(from), linesOf(to)];
    const lines = Array.from({ length: Math.max(before.length, after.length) }, (_, at): GenomeDiffLine[] => {
      const [old = '', text = ''] = [before[at], after[at]];
      return old === text
        ? [{ kind: 'same', text }]
        : [
            { kind: 'remove', text: old },
            { kind: 'add', text },
          ];
    })
      .flat()
      .filter(({ text }) => text);
    return lines.some(({ kind }) => kind !== 'same') ? { field, approval: GENOME_FIELD_APPROVAL[field], lines } : [];
  });

export const evolutionReplies = (push: FakeBridge['push']): Replies => {
  const sample = createEvolutionSample();
  const decisions: EvolutionDecision[] = [];
  let settings = EvolutionSettings.parse({});

  const find = <T>(list: T[], key: keyof T, value: string | null) =>
    list.find((one) => one[key] === value) ?? refuse('evolution/not_found', `Unknown ${value}.`);
  const of = <T extends { agentId: string | null }>(list: T[], agentId?: string) =>
    list.filter((one) => !agentId || one.agentId === agentId);
  const version = (id: string) => find(sample.versions, 'id', id);
  const fitness = (id: string) => find(sample.fitness, 'versionId', id);
  const runsOn = (id: string) => sample.executions.filter(({ versionId }) => versionId === id);
  const changed = (agentId: string | null) =>
    push('evolution:changed', { kind: 'candidate', agentId, id: null, at: Date.now() });

  const summaryOf = ({ agentId, activeVersionId, pausedUntil }: AgentLineage): AgentEvolutionSummary => {
    const [active, candidates] = [version(activeVersionId), of(sample.candidates, agentId)];
    const isScored = fitness(active.id).fitness.total !== null;
    return {
      agentId,
      ...AGENTS[agentId]!,
      activeVersion: active,
      versionCount: of(sample.versions, agentId).length,
      executionCount: runsOn(active.id).length,
      openExecutions: 0,
      fitness: fitness(active.id).fitness,
      state: pausedUntil
        ? 'paused'
        : candidates.some(isOpen)
          ? 'evolving'
          : isScored
            ? 'observing'
            : 'insufficient_evidence',
      pausedUntil,
      lastExecutionAt: of(sample.executions, agentId)[0]!.startedAt,
      lastEvolutionAt: candidates.at(-1)?.updatedAt ?? null,
      parentFitness: active.parentVersionId ? fitness(active.parentVersionId).fitness : null,
      awaitingApproval: candidates.filter(awaitsHuman).length,
    };
  };

  const insightsOf = ({
    agentId,
    fitness: { total },
    parentFitness,
    activeVersion,
  }: AgentEvolutionSummary): EvolutionInsight[] => {
    if (!total || !parentFitness?.total) return [];
    const rose = total > parentFitness.total;
    const evidence = runsOn(activeVersion.id)
      .slice(0, 3)
      .map(({ id }) => ({ kind: 'execution' as const, id, note: null }));
    return [
      {
        id: 'a',
        agentId,
        evidence,
        kind: rose ? 'strength' : 'regression',
        message: `Fitness ${rose ? 'rose' : 'fell'} (${parentFitness.total}.0 → ${total}.0 on ${activeVersion.label}).`,
      },
      {
        id: 'b',
        agentId,
        evidence,
        kind: 'weakness',
        message: '4 of 12 runs (33%): Delivery rejected by QA and never accepted.',
      },
    ];
  };

  const deltasOf = (fromId: string, toId: string) =>
    EvolutionMetricKey.options.map((metric): MetricDelta => {
      const [before, after] = [fitness(fromId).metrics[metric], fitness(toId).metrics[metric]];
      if (before === null || after === null || !fitness(toId).metrics.sampleSize) {
        return { metric, before, after, delta: null, deltaPct: null, direction: 'unknown' };
      }
      const delta = after - before;
      const direction = !delta ? 'neutral' : METRIC_HIGHER_IS_BETTER[metric] === delta > 0 ? 'gain' : 'regression';
      return { metric, before, after, delta, deltaPct: before ? (delta / before) * 100 : null, direction };
    });

  const setStatus = (own: AgentVersion, status: AgentVersion['status']) => {
    for (const one of [own, ...sample.candidates.filter(({ versionId }) => versionId === own.id)]) one.status = status;
  };
  const activate = (own: AgentVersion, oldBecomes: AgentVersion['status']) => {
    const lineage = find(sample.lineages, 'agentId', own.agentId);
    setStatus(version(lineage.activeVersionId), oldBecomes);
    setStatus(own, 'PROMOTED');
    lineage.activeVersionId = own.id;
    return { lineage, version: own };
  };
  const DONE = { approve: 'approved', reject: 'rejected', promote: 'promoted' } as const;
  const decide = (candidateId: string, verdict: keyof typeof DONE, reason: string | null = null) => {
    const candidate = find(sample.candidates, 'id', candidateId);
    if (!isOpen(candidate))
      refuse('evolution/bad_state', `Cannot ${verdict} a candidate in status ${candidate.status}.`);
    const { agentId, versionId } = candidate;
    setStatus(version(versionId), DONE[verdict].toUpperCase() as AgentVersion['status']);
    decisions.push({
      id: `decision-${decisions.length}`,
      candidateId,
      agentId,
      verdict,
      actor: 'user',
      reason,
      at: Date.now(),
    });
    sample.record(version(versionId), DONE[verdict], `Candidate ${DONE[verdict]}.`, { reason });
    changed(agentId);
    return { candidate };
  };

  const replies: Replies = {
    'evolution:overview': () => {
      const count = (status: string) => sample.candidates.filter((one) => one.status === status).length;
      const agents = sample.lineages.map(summaryOf);
      const stats = {
        agentsEvolving: agents.filter(({ state }) => state === 'evolving').length,
        evolutions: sample.candidates.length,
        successful: count('PROMOTED') + count('ARCHIVED'),
        rolledBack: count('ROLLED_BACK'),
        rejected: count('REJECTED'),
        avgImprovementPct: 8.4,
        costReductionPct: 12,
        awaitingApproval: sample.candidates.filter(awaitsHuman).length,
      };
      return { stats, agents, autonomy: settings.autonomy, enabled: settings.enabled };
    },
    'evolution:agent': ({ agentId }) => {
      const lineage = find(sample.lineages, 'agentId', agentId);
      const [summary, versions] = [summaryOf(lineage), of(sample.versions, agentId)];
      return {
        summary,
        lineage,
        versions,
        fitnessByVersion: versions.map(({ id }) => fitness(id)),
        candidates: of(sample.candidates, agentId),
        insights: insightsOf(summary),
        recentExecutions: [],
      };
    },
    'evolution:version': ({ versionId }) => ({
      ...fitness(versionId),
      version: version(versionId),
      isActive: version(versionId).status === 'PROMOTED',
      candidateId: null,
      recentExecutions: runsOn(versionId),
    }),
    'evolution:compare': ({ fromVersionId: from, toVersionId: to }) => ({
      from: version(from),
      to: version(to),
      fromFitness: fitness(from),
      toFitness: fitness(to),
      deltas: deltasOf(from, to),
      fitnessDelta: null,
      changes: [],
      diff: diffOf(version(from), version(to)),
    }),
    'evolution:evolutionDetail': ({ candidateId }) => {
      const candidate = find(sample.candidates, 'id', candidateId);
      const { parentVersionId: from, versionId: to } = candidate;
      const [before, after] = [fitness(from).metrics, fitness(to).metrics];
      return {
        candidate,
        hypothesis: hypothesisOf(
          candidate,
          runsOn(from).filter(({ outcome }) => outcome === 'failure'),
        ),
        baseVersion: version(from),
        candidateVersion: version(to),
        changes: [],
        diff: diffOf(version(from), version(to)),
        benchmark: benchmarkOf(candidate),
        decisions: decisions.filter((one) => one.candidateId === candidateId),
        impact: after.sampleSize ? { before, after, deltas: deltasOf(from, to) } : null,
        events: [],
      };
    },
    'evolution:timeline': ({ agentId, before = Infinity, limit }) => {
      const events = of(sample.events, agentId).filter(({ at }) => at < before);
      return { events: events.slice(0, limit), hasMore: events.length > limit };
    },
    'evolution:executions': ({ agentId, versionId }) => ({
      executions: versionId ? runsOn(versionId) : of(sample.executions, agentId),
      hasMore: false,
    }),
    'evolution:settingsGet': () => settings,
    'evolution:settingsSet': (patch) => {
      settings = applyEvolutionSettingsPatch(settings, patch);
      changed(null);
      return settings;
    },
    'evolution:requestAnalysis': ({ agentId }) => {
      if (!settings.enabled) refuse('evolution/disabled', 'Agent Evolution is turned off in the settings.');
      const { state, activeVersion } = summaryOf(find(sample.lineages, 'agentId', agentId));
      const code = state === 'paused' ? 'paused' : state === 'evolving' ? 'evolution_open' : null;
      sample.record(version(activeVersion.id), 'analysis_requested', 'Analysis requested.');
      const eventId = sample.events[0]!.id;
      const finish = () => {
        const message = `Not enough evidence yet on ${activeVersion.label}.`;
        sample.record(version(activeVersion.id), 'analysis_finished', message, { requestEventId: eventId });
        changed(agentId);
      };
      if (code === null) setTimeout(finish, 1000);
      changed(agentId);
      return { accepted: code === null, eventId, code };
    },
    'evolution:approve': ({ candidateId, reason }) => decide(candidateId, 'approve', reason),
    'evolution:reject': ({ candidateId, reason }) => decide(candidateId, 'reject', reason),
    'evolution:promote': ({ candidateId }) => {
      const { candidate } = decide(candidateId, 'promote');
      return { candidate, ...activate(version(candidate.versionId), 'ARCHIVED') };
    },
    'evolution:rollback': ({ agentId, toVersionId, reason }) => {
      const data = { fromVersionId: find(sample.lineages, 'agentId', agentId).activeVersionId, toVersionId, reason };
      sample.record(
        version(toVersionId),
        'rolled_back',
        `Rolled back to ${version(toVersionId).label}: ${reason}`,
        data,
      );
      changed(agentId);
      return activate(version(toVersionId), 'ROLLED_BACK');
    },
    'evolution:feedback': ({ executionId, rating }) => ({
      execution: Object.assign(find(sample.executions, 'id', executionId), {
        feedback: { rating, comment: null, at: Date.now() },
      }),
    }),
  };
  // Copies, as over the real bridge: the page must not see the sample change under its hands.
  const copying = (reply: unknown) => (input: unknown) =>
    structuredClone((reply as (given: unknown) => unknown)(input));
  return Object.fromEntries(Object.entries(replies).map(([channel, reply]) => [channel, copying(reply)]));
};
