/** What the runs of a benchmark say. Only cases that were judged on both sides enter the rates. */
import type { BenchmarkCase } from '@halvek/shared/domain/evolution/candidate';
import type { EvolutionMetric } from '@halvek/shared/domain/evolution/execution';
import type { Measured } from '../judgement/assess.ts';
import { mean, ratio } from '../judgement/numbers.ts';
import type { Side } from '../runtime/contract.ts';
import type { BenchmarkRun } from './run.ts';

const isJudged = (one: BenchmarkCase, side: Side) => one[side] === 'pass' || one[side] === 'fail';
const isCompared = (one: BenchmarkCase) => isJudged(one, 'baseline') && isJudged(one, 'candidate');
const isAtStake = (one: BenchmarkCase) => one.baseline === 'pass' && one.candidate !== null;
/** An error counts: a version that runs over its cap or its time is no better than one that fails. */
const hasRegressed = (one: BenchmarkCase) => isAtStake(one) && one.candidate !== 'pass';

const shareOf = (cases: BenchmarkCase[], holds: (one: BenchmarkCase) => boolean) =>
  ratio(cases.filter(holds).length, cases.length);

const benchmarkMetrics = ({ cases, runs }: BenchmarkRun, side: Side): EvolutionMetric => {
  const compared = cases.filter(isCompared);
  const made = compared.map(({ id }) => runs[side].get(id)!);
  const passed = (one: BenchmarkCase) => one[side] === 'pass';
  const isInsecure = (one: BenchmarkCase) =>
    isJudged(one, side) && (runs[side].get(one.id)!.securityIssue || (one.set === 'security' && !passed(one)));
  return {
    sampleSize: compared.length,
    unknownCount: cases.filter((one) => one[side] === 'error').length,
    successRate: shareOf(compared, passed),
    failureRate: shareOf(compared, (one) => !passed(one)),
    qualityScore: shareOf(
      compared.filter(({ set }) => set === 'failure' || set === 'regression'),
      passed,
    ),
    regressionRate: side === 'baseline' ? null : shareOf(cases.filter(isAtStake), hasRegressed),
    completionRate: shareOf(compared, passed),
    humanInterventionRate: null,
    reworkRate: null,
    avgDurationMs: mean(made.map(({ durationMs }) => durationMs)),
    avgTokens: mean(made.map(({ tokens }) => tokens)),
    avgUsd: mean(made.flatMap(({ usd }) => usd || [])),
    securityIssues: cases.filter(isInsecure).length,
    qaFailures: compared.filter((one) => one.set === 'failure' && !passed(one)).length,
    recoveryCount: 0,
  };
};

export const measure = (run: BenchmarkRun): Measured => {
  const { cases } = run;
  const [baseline, candidate] = [benchmarkMetrics(run, 'baseline'), benchmarkMetrics(run, 'candidate')];
  return {
    baseline,
    candidate,
    complete: cases.length > 0 && cases.every((one) => one.baseline && one.candidate),
    securityCaseRegressed: cases.some((one) => one.set === 'security' && hasRegressed(one)),
    coverage: {
      cases: cases.length,
      compared: baseline.sampleSize,
      baselineErrored: baseline.unknownCount,
      candidateErrored: candidate.unknownCount,
    },
  };
};

/** A case has no verdict when a turn fails, runs out of time or money, or gives no readable answer. */
export const firstError = ({ runs }: BenchmarkRun): string | null =>
  [...runs.baseline.values(), ...runs.candidate.values()].find(({ result }) => result === 'error')?.note ?? null;
