/** Who may approve and promote what. */
import { type EvolutionActor, type EvolutionCandidate, isBlocking } from '@halvek/shared/domain/evolution/candidate';
import type { EvolutionContext } from '../contract.ts';
import { EvolutionError } from '../error.ts';

type Action = 'approve' | 'promote';

/** After a rollback, a candidate made before it would bring back all that was rolled back. */
export const isOfActiveVersion = ({ repo }: EvolutionContext, candidate: EvolutionCandidate): boolean =>
  repo.getLineage(candidate.agentId)?.activeVersionId === candidate.parentVersionId;

const whyOnlyUser = (context: EvolutionContext, candidate: EvolutionCandidate, action: Action, verdict?: string) => {
  const { autonomy, autoPromote } = context.settings();
  const isApprovedByUser =
    action === 'promote' &&
    context.repo.listDecisions(candidate.id).some((one) => one.verdict === 'approve' && one.actor === 'user');

  if (!isApprovedByUser && candidate.requiredApprovals.length > 0) {
    return `This candidate changes ${candidate.requiredApprovals.join(', ')}: only the user can ${action} it.`;
  }
  if (!isApprovedByUser && verdict !== 'promote') {
    return `The promotion policy did not clear this candidate (verdict: ${verdict ?? 'no benchmark'}): a human must decide.`;
  }
  if (!isOfActiveVersion(context, candidate)) {
    return `This candidate was made from a version that is no longer active: only the user can ${action} it.`;
  }
  if (action === 'approve') return null;
  if (autonomy !== 'autonomous') return `Autonomy is "${autonomy}": only the user promotes a candidate.`;
  if (autoPromote) return null;
  return 'Auto-promote is off: only the user promotes a candidate. It can be approved and left for the user.';
};

export const assertAllowed = (
  context: EvolutionContext,
  candidate: EvolutionCandidate,
  action: Action,
  actor: EvolutionActor,
): void => {
  const assessment = context.repo.getBenchmarkOfCandidate(candidate.id)?.assessment;
  if (assessment && isBlocking(assessment)) {
    throw new EvolutionError('BAD_STATE', `This candidate cannot be ${action}d: ${assessment.reasons.join(' ')}`);
  }
  const reason = actor !== 'user' && whyOnlyUser(context, candidate, action, assessment?.verdict);
  if (reason) throw new EvolutionError('APPROVAL_REQUIRED', reason);
};
