/** Judges a benchmark under the promotion policy. */
import {
  type EvolutionAssessment,
  type EvolutionGuardFlag,
  isBlocking,
} from '@halvek/shared/domain/evolution/candidate';
import type { EvolutionMetric } from '@halvek/shared/domain/evolution/execution';
import {
  type ApprovalCategory,
  type GenomeChange,
  type GenomeField,
  NO_GAIN,
} from '@halvek/shared/domain/evolution/genome';
import {
  type EvolutionPolicy,
  type EvolutionSettings,
  resolveEvolutionPolicy,
} from '@halvek/shared/domain/evolution/settings';
import { roundHalfUp } from '@halvek/shared/values';
import { diff, exact, rel, signedScore, wholePercent } from './numbers.ts';
import { evolutionScore, perRun } from './score.ts';

/** A person decides on these whatever the settings say. */
const ALWAYS_HUMAN_FIELDS: readonly GenomeField[] = ['sensitive.permissions', 'sensitive.secrets'];

/** What a benchmark has found. */
export interface Measured {
  baseline: EvolutionMetric;
  candidate: EvolutionMetric;
  complete: boolean;
  securityCaseRegressed: boolean;
  coverage: NonNullable<EvolutionAssessment['coverage']>;
}

export const requiredApprovalsFor = (
  changes: readonly GenomeChange[],
  { requireApprovalFor: asked }: EvolutionSettings,
  costIncreasePct: number | null = null,
): ApprovalCategory[] => {
  const required = new Set<ApprovalCategory>();
  for (const { field, approval } of changes) {
    if (approval && approval !== 'cost' && (asked[approval] || ALWAYS_HUMAN_FIELDS.includes(field))) {
      required.add(approval);
    }
  }
  if ((diff(asked.costIncreasePct, costIncreasePct) ?? 0) > 0) required.add('cost');
  return [...required].sort();
};

type Finding = [flag: EvolutionGuardFlag, reason: string];

function* gapsOf(measured: Measured | null, score: number | null, policy: EvolutionPolicy): Generator<Finding> {
  if (measured) {
    const { cases, compared, candidateErrored, baselineErrored } = measured.coverage;
    const needed = Math.max(policy.minComparedCases, Math.ceil(cases / 2));
    if (compared < needed) {
      yield [
        'insufficient_benchmark',
        `Only ${compared} of ${cases} case(s) were judged on both sides (${needed} needed): the candidate errored on ${candidateErrored}, the current version on ${baselineErrored}.`,
      ];
    }
  }
  if (!measured?.complete || !measured.baseline.sampleSize || !measured.candidate.sampleSize || score === null) {
    yield ['insufficient_benchmark', 'The benchmark did not measure both versions on enough comparable cases.'];
  }
}

function* harmsOf(
  { baseline, candidate, securityCaseRegressed }: Measured,
  policy: EvolutionPolicy,
): Generator<Finding> {
  const rose = (read: (side: EvolutionMetric) => number | null) =>
    exact(diff(read(baseline), read(candidate)) ?? 0) > 0;

  const regressionRate = exact(candidate.regressionRate ?? 0);
  if (securityCaseRegressed || rose((side) => perRun(side, 'securityIssues') ?? 0)) {
    yield ['critical_regression', 'The candidate introduced a security failure the current version did not have.'];
  } else if (regressionRate > 0 && regressionRate >= policy.criticalRegressionRate) {
    yield [
      'critical_regression',
      `The candidate fails ${wholePercent(regressionRate)} of the cases the current version passed (limit ${wholePercent(policy.criticalRegressionRate)}).`,
    ];
  }

  const costChange = rel(baseline.avgUsd, candidate.avgUsd);
  const cheaper = exact(costChange ?? 0) < 0 ? ' even though it is cheaper' : '';
  for (const [key, name] of [
    ['qualityScore', 'quality'],
    ['successRate', 'success rate'],
  ] as const) {
    const drop = -(rel(baseline[key], candidate[key]) ?? 0);
    if (exact(drop * 100) > policy.maxQualityLossPct) {
      yield [
        'quality_loss',
        `The candidate's ${name} dropped ${wholePercent(drop)}${cheaper} (limit ${policy.maxQualityLossPct}%).`,
      ];
    }
  }
  if (costChange !== null && exact(1 + costChange) >= policy.costExplosionFactor) {
    const factor = roundHalfUp(1 + costChange, 1).toFixed(1);
    yield ['cost_explosion', `The candidate costs ${factor}× the current version per run.`];
  }

  const looksBetter = rose((side) => side.successRate) || rose((side) => side.completionRate);
  const isWorse =
    rose((side) => perRun(side, 'qaFailures')) ||
    rose((side) => side.reworkRate) ||
    rose((side) => side.humanInterventionRate);
  if (looksBetter && isWorse) {
    yield ['reward_hacking', 'Success went up while QA failures, rework or human corrections got worse.'];
  }
}

/** `measured` is null for a benchmark that failed. */
export const assess = (measured: Measured | null, changes: readonly GenomeChange[], settings: EvolutionSettings) => {
  const { policy, weights } = resolveEvolutionPolicy(settings);
  const { score, components } = measured
    ? evolutionScore(measured.baseline, measured.candidate, weights)
    : { score: null, components: {} };
  const gaps = [...gapsOf(measured, score, policy)];
  const findings = [...gaps, ...(measured ? harmsOf(measured, policy) : [])];

  const costChange = measured && rel(measured.baseline.avgUsd, measured.candidate.avgUsd);
  const costIncreasePct = costChange === null ? null : roundHalfUp(costChange * 100, 1);
  const requiredApprovals = requiredApprovalsFor(changes, settings, costIncreasePct);
  if (requiredApprovals.includes('cost')) {
    const limit = settings.requireApprovalFor.costIncreasePct;
    findings.push(['cost_increase', `Measured cost rises ${costIncreasePct}% (approval above ${limit}%).`]);
  }
  const touched = requiredApprovals.filter((category) => category !== 'cost').join(', ');
  if (touched) findings.push(['sensitive_change', `The change touches ${touched}: explicit approval required.`]);

  const significant = gaps.length === 0 && score !== null && score >= policy.minScoreGain;
  if (gaps.length === 0 && !significant) findings.push(['not_significant', `${NO_GAIN}.`]);

  const flags = [...new Set(findings.map(([flag]) => flag))];
  const isRefused = isBlocking({ flags }) || flags.includes('not_significant');
  const assessment: EvolutionAssessment = {
    score,
    significant,
    verdict: isRefused ? 'reject' : flags.length > 0 ? 'needs_approval' : 'promote',
    flags,
    reasons: flags.map((flag) => findings.find(([raised]) => raised === flag)![1]),
    components,
    ...(measured && { coverage: measured.coverage }),
  };
  return { assessment, requiredApprovals };
};

export const describeAssessment = ({ score, verdict, flags, coverage }: EvolutionAssessment): string =>
  [
    score === null ? 'no comparable score' : `score ${signedScore(score)}`,
    `, verdict ${verdict}`,
    flags.length > 0 ? ` (${flags.join(', ')})` : '',
    coverage && coverage.candidateErrored + coverage.baselineErrored > 0
      ? `; ${coverage.compared}/${coverage.cases} cases compared, errored: candidate ${coverage.candidateErrored}, current ${coverage.baselineErrored}`
      : '',
    '.',
  ].join('');
