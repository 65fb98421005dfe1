/** Three agents: one with a long history, one that is paused, and one that still collects evidence. */
import type {
  EvolutionBenchmark,
  EvolutionCandidate,
  EvolutionEvent,
  EvolutionHypothesis,
} from '@halvek/shared/domain/evolution/candidate';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import { AgentGenome, type AgentLineage, type AgentVersion, NO_GAIN } from '@halvek/shared/domain/evolution/genome';
import type { VersionFitness } from '@halvek/shared/domain/evolution/views';

const DAY = 86_400_000;
const daysAgo = (days: number) => Math.round(Date.now() - days * DAY);

export const AGENTS: Record<string, { name: string; shortLabel: string; accent: string }> = {
  pilot: { name: 'Piloto', shortLabel: 'PILOT', accent: 'var(--color-busy)' },
  reviewer: { name: 'Revisor', shortLabel: 'REVIEW', accent: 'var(--color-error)' },
  scribe: { name: 'Escriba', shortLabel: 'DOCS', accent: 'var(--color-agent-gemini)' },
};

const rules = (changed: number) =>
  Array.from(
    { length: 500 },
    (_, at) => `Rule ${at + 1}: ${at === changed ? 'ask before deleting' : 'keep it simple'}.`,
  );
const tested = { systemPrompt: rules(-1).join('\n'), instructions: ['Run the tests before you deliver.'] };

type Line = [label: string, parent: string | null, AgentVersion['status'], fitness: number | null, genome?: object];

const HISTORIES: Record<string, Line[]> = {
  pilot: [
    ['v1.0', null, 'ARCHIVED', 58],
    ['v2.0', 'v1.0', 'ARCHIVED', 64, { systemPrompt: tested.systemPrompt }],
    ['v2.1', 'v2.0', 'PROMOTED', 76, tested],
    ['v2.2', 'v2.1', 'ROLLED_BACK', 61, { ...tested, validations: ['Read every file twice.'] }],
    ...[3, 4, 5, 6, 7, 8, 9].map((minor): Line => [
      `v2.${minor}`,
      'v2.1',
      'REJECTED',
      null,
      { ...tested, qaCriteria: [`Idea ${minor}.`] },
    ]),
    [
      'v2.10',
      'v2.1',
      'REVIEW',
      null,
      {
        systemPrompt: rules(250).join('\n'),
        instructions: [...tested.instructions, 'Open the page in a browser, and look at it, before you report done.'],
        sensitive: { secrets: ['STAGING_TOKEN=hunter2'] },
      },
    ],
  ],
  reviewer: [
    ['v1.0', null, 'ARCHIVED', 82],
    ['v1.1', 'v1.0', 'PROMOTED', 71, { instructions: ['Be stricter.'] }],
  ],
  scribe: [['v1.0', null, 'PROMOTED', null]],
};

const idOf = (agentId: string, label: string) => `${agentId}-${label}`;

const fitnessAt = (versionId: string, total: number | null): VersionFitness => {
  const part = (offset: number) => (total === null ? null : Math.min(100, total + offset));
  const rate = (share: (score: number) => number) => (total === null ? null : share(total / 100));
  return {
    versionId,
    fitness: {
      total,
      reliability: part(6),
      quality: part(-9),
      efficiency: part(2),
      security: part(20),
      autonomy: part(11),
    },
    metrics: {
      sampleSize: total === null ? 0 : 12,
      unknownCount: total === null ? 0 : 1,
      successRate: rate((score) => score),
      failureRate: rate((score) => 1 - score),
      qualityScore: rate((score) => score - 0.09),
      regressionRate: null,
      completionRate: rate((score) => score + 0.06),
      humanInterventionRate: rate(() => 0.08),
      reworkRate: rate((score) => (1 - score) / 2),
      avgDurationMs: rate((score) => 600_000 - score * 400_000),
      avgTokens: rate((score) => score * 120_000),
      avgUsd: rate((score) => score * 0.9),
      securityIssues: 0,
      qaFailures: total === null ? 0 : Math.round((100 - total) / 10),
      recoveryCount: 0,
    },
  };
};

const runsOf = ({ id: versionId, agentId, createdAt }: AgentVersion, count: number): AgentExecution[] =>
  Array.from({ length: count }, (_, at) => {
    const failed = at % 3 === 0 ? 1 : 0;
    const startedAt = createdAt + (at + 1) * 3_600_000;
    return {
      id: `${versionId}-run${at}`,
      agentId,
      versionId,
      workspaceId: 'tidepool',
      missionId: 'passkeys',
      paneId: 'pane-1',
      cardId: `c0ffee${at}0-card`,
      role: 'worker',
      adapter: 'claude',
      model: 'fable',
      effort: 'high',
      startedAt,
      endedAt: startedAt + 300_000,
      outcome: failed ? 'failure' : 'success',
      failureCategory: failed ? 'qa_rejected' : null,
      deliveries: 1,
      qaPassed: 1 - failed,
      qaFailed: failed,
      securityPassed: 0,
      securityFailed: 0,
      rework: failed,
      retries: 0,
      recoveries: 0,
      reports: { done: 1, failed: 0, blocked: 0, progress: 0 },
      agentCorrections: 0,
      humanCorrections: 0,
      durationMs: 300_000,
      tokens: { input: 60_000, output: 9000, cacheRead: 0, cacheWrite: 0 },
      usd: 0.6,
      credits: null,
      turns: 2,
      requests: 14,
      skillsConfigured: [],
      skillsUsed: null,
      feedback: null,
      updatedAt: startedAt,
    };
  });

export const createEvolutionSample = () => {
  const sample = {
    lineages: [] as AgentLineage[],
    versions: [] as AgentVersion[],
    fitness: [] as VersionFitness[],
    candidates: [] as EvolutionCandidate[],
    /** Executions and events, each with the newest first. */
    executions: [] as AgentExecution[],
    events: [] as EvolutionEvent[],
    record(
      { agentId, id: versionId }: AgentVersion,
      kind: EvolutionEvent['kind'],
      message: string,
      data = {},
      at = Date.now(),
    ) {
      const candidateId = sample.candidates.find((one) => one.versionId === versionId)?.id ?? null;
      const id = `event-${sample.events.length}`;
      sample.events.unshift({ id, agentId, versionId, candidateId, kind, actor: 'user', message, data, at });
    },
  };

  for (const [agentId, history] of Object.entries(HISTORIES)) {
    for (const [at, [label, parent, status, total, genome]] of history.entries()) {
      const [major, minor] = label.slice(1).split('.').map(Number) as [number, number];
      const [id, parentVersionId] = [idOf(agentId, label), parent && idOf(agentId, parent)];
      const createdAt = daysAgo(agentId === 'pilot' ? (history.length - at) * 2 - 1.9 : 40 - at * 20);
      const version: AgentVersion = {
        id,
        agentId,
        label,
        major,
        minor,
        parentVersionId,
        origin: !parent ? 'baseline' : minor === 0 ? 'catalog_update' : 'evolution',
        status,
        genome: AgentGenome.parse({
          systemPrompt: 'You build.',
          adapter: 'claude',
          model: 'fable',
          effort: 'high',
          ...genome,
        }),
        genomeHash: id,
        createdAt,
        statusChangedAt: createdAt,
      };
      sample.versions.push(version);
      sample.fitness.push(fitnessAt(id, total));
      sample.executions.unshift(...runsOf(version, total === null ? (parent ? 0 : 3) : 12).reverse());

      const record = (kind: EvolutionEvent['kind'], message: string, data = {}) =>
        sample.record(version, kind, message, data, createdAt + sample.events.length * 1000);
      if (!parentVersionId) record('baseline_seeded', 'Baseline v1.0 recorded from the current catalog definition.');
      else if (minor === 0) record('catalog_updated', `The app's catalog definition changed: recorded as ${label}.`);
      else {
        const requiredApprovals = status === 'REVIEW' ? (['security'] as const) : [];
        const times = { createdAt, updatedAt: createdAt };
        sample.candidates.push({
          id: `for-${id}`,
          agentId,
          hypothesisId: id,
          parentVersionId,
          versionId: id,
          status,
          requiredApprovals: [...requiredApprovals],
          ...times,
        });
        record('analysis_requested', 'Analysis requested.');
        record('hypothesis_created', `Hypothesis: ${HYPOTHESIS}`);
        record('candidate_created', `${label} created from ${parent}.`);
        record('benchmark_finished', 'Benchmark finished: score +0.214, verdict needs_approval.', { status: 'passed' });
        record('status_changed', 'BENCHMARKING → REVIEW', { to: 'REVIEW' });
        const reason = 'It makes every card slower.';
        if (status === 'REJECTED') record('rejected', `Candidate rejected: ${reason}`, { reason });
        else if (status !== 'REVIEW') record('promoted', `${label} promoted to active.`);
        if (status === 'ROLLED_BACK') {
          record('rolled_back', `Rolled back from ${label} to ${parent}: ${reason}`, {
            fromVersionId: id,
            toVersionId: parentVersionId,
            reason,
          });
        }
      }
    }
    const isPaused = agentId === 'reviewer';
    sample.lineages.push({
      agentId,
      baselineVersionId: idOf(agentId, 'v1.0'),
      activeVersionId: idOf(agentId, history.find(([, , status]) => status === 'PROMOTED')![0]),
      pausedUntil: isPaused ? daysAgo(-5) : null,
      pauseReason: isPaused ? NO_GAIN : null,
      createdAt: daysAgo(40),
      updatedAt: daysAgo(1),
    });
  }
  return sample;
};

const HYPOTHESIS = 'Pages are delivered without having been opened. A look in the browser finds what QA finds later.';

export const hypothesisOf = (candidate: EvolutionCandidate, cited: AgentExecution[]): EvolutionHypothesis => ({
  id: candidate.hypothesisId,
  agentId: candidate.agentId,
  baseVersionId: candidate.parentVersionId,
  problem: `${cited.length} of 12 closed executions (33%): Delivery rejected by QA and never accepted.`,
  evidence: cited.map(({ id, failureCategory }) => ({ kind: 'execution', id, note: failureCategory })),
  hypothesis: HYPOTHESIS,
  proposedChange: [],
  expectedImpact: 'Fewer deliveries come back, at about the same cost.',
  risks: ['A longer checklist can slow simple tasks down.'],
  successMetrics: [
    { metric: 'qaFailures', direction: 'decrease', target: null },
    { metric: 'qualityScore', direction: 'increase', target: 0.8 },
  ],
  author: 'engine',
  createdAt: candidate.createdAt,
});

export const benchmarkOf = ({ id, parentVersionId, versionId, createdAt }: EvolutionCandidate): EvolutionBenchmark => ({
  id,
  candidateId: id,
  baselineVersionId: parentVersionId,
  candidateVersionId: versionId,
  status: 'passed',
  cases: (['failure', 'failure', 'failure', 'regression', 'regression', 'edge'] as const).map((set, at) => ({
    id: `case-${at}`,
    set,
    title: `Sign-in page, step ${at + 1}`,
    source: null,
    baseline: set === 'failure' ? 'fail' : 'pass',
    candidate: at === 2 ? 'fail' : 'pass',
  })),
  baselineMetrics: null,
  candidateMetrics: null,
  startedAt: createdAt,
  finishedAt: createdAt,
  assessment: {
    score: 0.214,
    significant: true,
    verdict: 'needs_approval',
    flags: ['sensitive_change'],
    reasons: ['The change touches security: explicit approval required.'],
    components: {},
  },
});
