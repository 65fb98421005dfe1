/** The benchmark of a candidate against the version that it was made from. */
import { randomUUID } from 'node:crypto';
import type { EvolutionBenchmark, EvolutionCandidate } from '@halvek/shared/domain/evolution/candidate';
import { type EvolutionSettings, resolveEvolutionPolicy } from '@halvek/shared/domain/evolution/settings';
import { buildCases } from '../benchmark/cases.ts';
import { firstError, measure } from '../benchmark/metrics.ts';
import { type BenchmarkRun, runBenchmark, storedCase } from '../benchmark/run.ts';
import type { EvolutionContext } from '../contract.ts';
import { messageOf } from '../error.ts';
import { genomeChanges } from '../genome/identity.ts';
import { assess, describeAssessment, type Measured } from '../judgement/assess.ts';
import { about } from '../service/ledger.ts';
import type { EngineContext } from './contract.ts';
import { decide, leaveInReview, loopGuard } from './decide.ts';
import { APP_CLOSED } from './jobs.ts';
import { RECENT_EXECUTIONS } from './scan.ts';

const genomesOf = ({ repo }: EvolutionContext, { parentVersionId, versionId }: EvolutionCandidate) => ({
  baseline: repo.requireVersion(parentVersionId).genome,
  candidate: repo.requireVersion(versionId).genome,
});

const begin = (context: EvolutionContext, waiting: EvolutionCandidate, settings: EvolutionSettings) => {
  const { repo, ledger, taskOf, now } = context;
  const { benchmarkBudgetUsd: budgetUsd, benchmarkCasesPerSet: perSet } = resolveEvolutionPolicy(settings).policy;
  const testing = ledger.advance(waiting, 'TESTING', 'Building the benchmark from history.');
  const { evidence = [] } = repo.getHypothesis(testing.hypothesisId) ?? {};
  const cases = buildCases({
    rows: repo.listExecutions({ agentId: testing.agentId, limit: RECENT_EXECUTIONS }).executions,
    executionIds: evidence.filter(({ kind }) => kind === 'execution').map(({ id }) => id),
    perSet,
    taskOf,
  });
  const benchmark: EvolutionBenchmark = {
    id: randomUUID(),
    candidateId: testing.id,
    baselineVersionId: testing.parentVersionId,
    candidateVersionId: testing.versionId,
    status: 'running',
    cases: cases.map(storedCase),
    baselineMetrics: null,
    candidateMetrics: null,
    startedAt: now(),
    finishedAt: null,
    budgetUsd,
    spentUsd: 0,
    assessment: null,
  };
  repo.putBenchmark(benchmark);
  const sets = Array.from(
    Map.groupBy(cases, ({ set }) => set),
    ([set, own]) => [set, own.length],
  );
  ledger.event({
    ...about(testing),
    kind: 'benchmark_started',
    message: `Benchmark started: ${cases.length} case(s) from history, budget $${budgetUsd.toFixed(2)}.`,
    data: { benchmarkId: benchmark.id, cases: cases.length, sets: Object.fromEntries(sets) },
  });
  return { candidate: ledger.advance(testing, 'BENCHMARKING'), benchmark, cases, budgetUsd };
};

interface Outcome {
  /** null: the runner failed. */
  measured: Measured | null;
  /** Why it did, or why a case could not be judged. */
  failure: string | null;
}

/** Stores the judgement, and brings the candidate to its review. */
const conclude = (
  context: EvolutionContext,
  running: EvolutionCandidate,
  benchmark: EvolutionBenchmark,
  settings: EvolutionSettings,
  { measured, failure }: Outcome,
) =>
  context.ledger.atomically(() => {
    const { repo, ledger, now } = context;
    const genomes = genomesOf(context, running);
    const changes = genomeChanges(genomes.baseline, genomes.candidate);
    const { assessment, requiredApprovals } = assess(measured, changes, settings);
    const { score, significant, verdict, flags, coverage = null } = assessment;
    const status = !coverage?.cases ? 'error' : verdict === 'reject' ? 'failed' : 'passed';
    const reasons = [...assessment.reasons, ...(failure ? [`Runner error: ${failure}`] : [])];
    repo.putBenchmark({
      ...benchmark,
      status,
      baselineMetrics: measured?.baseline ?? null,
      candidateMetrics: measured?.candidate ?? null,
      finishedAt: now(),
      assessment: { ...assessment, reasons },
    });
    const { id: benchmarkId, spentUsd = 0 } = benchmark;
    ledger.event({
      ...about(running),
      kind: 'benchmark_finished',
      message: `Benchmark finished: ${describeAssessment(assessment)}`,
      data: { benchmarkId, status, score, significant, verdict, flags, spentUsd, coverage },
    });
    return { candidate: ledger.advance({ ...running, requiredApprovals }, 'REVIEW'), assessment };
  });

export const benchmarkAndDecide = async (context: EngineContext, waiting: EvolutionCandidate): Promise<void> => {
  const { repo, ledger, runtime, signal, now } = context;
  const settings = context.settings();
  const genomes = genomesOf(context, waiting);
  const { candidate, benchmark, cases, budgetUsd } = ledger.atomically(() => begin(context, waiting, settings));
  /** The candidate can be rejected meanwhile. */
  const isWanted = () => repo.getCandidate(candidate.id)?.status === 'BENCHMARKING';

  /** The screen shows each result as it comes, and what was paid stays known whatever happens next. */
  const keep = (progress: Partial<EvolutionBenchmark>) => {
    repo.putBenchmark(Object.assign(benchmark, progress));
    ledger.changed('candidate', candidate.agentId, candidate.id);
  };
  const keepRun = (run: BenchmarkRun) => keep({ cases: run.cases, spentUsd: run.spentUsd });
  const goesOn = (soFar: BenchmarkRun) => {
    keepRun(soFar);
    signal.throwIfAborted();
    return isWanted();
  };
  const outcome = await runBenchmark({ cases, runtime, genomes, budgetUsd, goesOn })
    .then((run): Outcome => {
      keepRun(run);
      return { measured: measure(run), failure: firstError(run) };
    })
    .catch((error): Outcome => ({ measured: null, failure: messageOf(error) }));

  if (!isWanted()) return keep({ status: 'error', finishedAt: now() });
  if (signal.aborted && !outcome.measured) return; // the next start ends it, as after a crash
  const concluded = conclude(context, candidate, benchmark, settings, outcome);
  decide(context, concluded.candidate, concluded.assessment, settings);
  loopGuard(context, candidate.agentId, settings);
};

/** For the start. They are not run again unasked: that costs money. */
export const endInterruptedBenchmarks = (context: EvolutionContext): void => {
  const { repo, ledger, settings, now } = context;
  for (const left of repo.listCandidates()) {
    const benchmark = repo.getBenchmarkOfCandidate(left.id);
    if (benchmark?.status !== 'running') continue;
    ledger.atomically(() => {
      if (left.status !== 'BENCHMARKING')
        return repo.putBenchmark({ ...benchmark, status: 'error', finishedAt: now() });
      const outcome: Outcome = { measured: null, failure: APP_CLOSED };
      const { candidate, assessment } = conclude(context, left, benchmark, settings(), outcome);
      leaveInReview(context, candidate, assessment);
    });
  }
};
