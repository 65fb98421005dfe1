/** What the engine does with a candidate after its benchmark, as far as the settings let it. */
import {
  type EvolutionAssessment,
  type EvolutionCandidate,
  isBlocking,
} from '@halvek/shared/domain/evolution/candidate';
import { NO_GAIN } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { EvolutionContext } from '../contract.ts';
import { isOfActiveVersion } from '../service/guards.ts';
import type { EngineContext } from './contract.ts';
import { DAY_MS } from './scan.ts';

export const leaveInReview = (
  { ledger }: EvolutionContext,
  candidate: EvolutionCandidate,
  { verdict, reasons }: EvolutionAssessment,
  onlyForAutoPromote = false,
): void => {
  const message = {
    reject: `Policy recommends rejecting it: ${reasons.join(' ')}`,
    needs_approval: `Needs your approval: ${reasons.join(' ')}`,
    promote: onlyForAutoPromote
      ? 'Policy passed; auto-promote is off — waiting for your decision.'
      : 'Policy recommends promotion — waiting for your decision.',
  }[verdict];
  ledger.leaveForUser(candidate, message, { verdict });
};

export const decide = (
  context: EngineContext,
  candidate: EvolutionCandidate,
  assessment: EvolutionAssessment,
  { autonomy, autoPromote }: EvolutionSettings,
): void => {
  const { actions } = context;
  const { verdict, reasons } = assessment;
  const candidateId = candidate.id;
  const isAutonomous = autonomy === 'autonomous';
  if (isBlocking(assessment)) {
    actions.reject({ candidateId, reason: `Blocked by the promotion policy: ${reasons.join(' ')}` }, 'engine');
  } else if (isAutonomous && verdict === 'reject') {
    actions.reject({ candidateId, reason: `${NO_GAIN}.` }, 'engine');
  } else if (isAutonomous && autoPromote && verdict === 'promote' && isOfActiveVersion(context, candidate)) {
    actions.approve({ candidateId, reason: 'Autonomous: the promotion policy passed.' }, 'engine');
    actions.promote({ candidateId }, 'engine');
  } else leaveInReview(context, candidate, assessment, isAutonomous && !autoPromote);
};

/** Pauses an agent whose last attempts have all brought nothing: each one costs money. */
export const loopGuard = (
  { repo, ledger, now }: EvolutionContext,
  agentId: string,
  { pauseAfterFailedAttempts, pauseDays }: EvolutionSettings,
): void => {
  let attempts = 0;
  for (const { id, status } of repo.listCandidates(agentId).reverse()) {
    const assessment = repo.getBenchmarkOfCandidate(id)?.assessment;
    if (!assessment) continue;
    if (assessment.significant || status === 'PROMOTED') break;
    attempts++;
  }
  const lineage = repo.getLineage(agentId);
  if (attempts < pauseAfterFailedAttempts || !lineage) return;
  const pausedUntil = now() + pauseDays * DAY_MS;
  ledger.atomically(() => {
    repo.putLineage({ ...lineage, pausedUntil, pauseReason: NO_GAIN, updatedAt: now() });
    ledger.event({
      agentId,
      versionId: lineage.activeVersionId,
      kind: 'paused',
      message: `Evolution paused for ${pauseDays} day(s): ${NO_GAIN} in the last ${attempts} attempts.`,
      data: { pausedUntil, reason: NO_GAIN, attempts },
    });
    ledger.changed('lineage', agentId, agentId);
  });
};
