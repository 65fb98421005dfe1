/** The decisions on candidates and versions. Each is written whole or not at all. */
import { randomUUID } from 'node:crypto';
import type {
  EvolutionActor,
  EvolutionCandidate,
  EvolutionDecision,
  EvolutionMemory,
} from '@halvek/shared/domain/evolution/candidate';
import { type AgentLineage, isOpen } from '@halvek/shared/domain/evolution/genome';
import type { Input } from '@halvek/shared/ipc/channels/index';
import type { EvolutionContext } from '../contract.ts';
import { EvolutionError, found } from '../error.ts';
import { assertTransition, canTransition } from '../genome/transitions.ts';
import { signedScore } from '../judgement/numbers.ts';
import { assertAllowed } from './guards.ts';
import { about } from './ledger.ts';
import { createLessons } from './lessons.ts';

export type Actions = ReturnType<typeof createActions>;

export const createActions = (context: EvolutionContext) => {
  const { repo, ledger, collector, now } = context;
  const lessons = createLessons(context);

  const decide = ({ agentId, candidateId, verdict, actor, reason }: Omit<EvolutionDecision, 'id' | 'at'>) =>
    repo.appendDecision({ id: randomUUID(), agentId, candidateId, verdict, actor, reason, at: now() });

  const learnFrom = (candidate: EvolutionCandidate, result: EvolutionMemory['result'], lesson: string) => {
    const { agentId, id: candidateId, parentVersionId: fromVersionId, versionId: toVersionId } = candidate;
    const { problem = '', hypothesis: solution = '' } = repo.getHypothesis(candidate.hypothesisId) ?? {};
    lessons.remember({ agentId, candidateId, fromVersionId, toVersionId, problem, solution, result, lesson });
  };

  const promotionLesson = (candidate: EvolutionCandidate, label: string) => {
    const idea = repo.getHypothesis(candidate.hypothesisId);
    const score = repo.getBenchmarkOfCandidate(candidate.id)?.assessment?.score ?? null;
    const what = idea ? `${label} is meant to fix "${idea.problem}" with: ${idea.hypothesis}` : `${label} promoted.`;
    return score === null ? what : `${what} Benchmark score ${signedScore(score)}.`;
  };

  /** Puts another version in force, and gives the one that was. */
  const activate = (old: AgentLineage, activeVersionId: string, oldBecomes: 'ARCHIVED' | 'ROLLED_BACK') => {
    const previous = repo.getVersion(old.activeVersionId);
    if (previous && previous.id !== activeVersionId && canTransition(previous.status, oldBecomes)) {
      repo.setVersionStatus(previous.id, oldBecomes, now());
    }
    const lineage = { ...old, activeVersionId, updatedAt: now() };
    repo.putLineage(lineage);
    return { lineage, previous, version: repo.requireVersion(activeVersionId) };
  };

  const approve = ({ candidateId, reason }: Input<'evolution:approve'>, actor: EvolutionActor) =>
    ledger.atomically(() => {
      const reviewed = repo.requireCandidate(candidateId);
      assertTransition(reviewed.status, 'APPROVED');
      assertAllowed(context, reviewed, 'approve', actor);
      const candidate = ledger.moveCandidate(reviewed, 'APPROVED');
      decide({ ...about(candidate), verdict: 'approve', actor, reason: reason ?? null });
      const data = reason ? { reason } : {};
      ledger.event({ ...about(candidate), kind: 'approved', actor, message: 'Candidate approved.', data });
      return { candidate };
    });

  const reject = ({ candidateId, reason }: Input<'evolution:reject'>, actor: EvolutionActor) =>
    ledger.atomically(() => {
      const open = repo.requireCandidate(candidateId);
      if (!isOpen(open)) throw new EvolutionError('BAD_STATE', `Cannot reject a candidate in status ${open.status}.`);
      const candidate = ledger.moveCandidate(open, 'REJECTED');
      decide({ ...about(candidate), verdict: 'reject', actor, reason });
      const message = `Candidate rejected: ${reason}`;
      ledger.event({ ...about(candidate), kind: 'rejected', actor, message, data: { reason } });
      learnFrom(candidate, 'rejected', reason);
      return { candidate };
    });

  const promote = ({ candidateId }: Input<'evolution:promote'>, actor: EvolutionActor) =>
    ledger.atomically(() => {
      const approved = repo.requireCandidate(candidateId);
      const { agentId, status, versionId } = approved;
      if (status !== 'APPROVED') {
        throw new EvolutionError('BAD_STATE', `Only an APPROVED candidate can be promoted (status ${status}).`);
      }
      assertAllowed(context, approved, 'promote', actor);
      const unpaused = { ...repo.requireLineage(agentId), pausedUntil: null, pauseReason: null };
      const candidate = ledger.moveCandidate(approved, 'PROMOTED');
      const { lineage, previous, version } = activate(unpaused, versionId, 'ARCHIVED');
      decide({ ...about(candidate), verdict: 'promote', actor, reason: null });
      ledger.event({
        ...about(candidate),
        kind: 'promoted',
        actor,
        message: `${version.label} promoted to active.`,
        data: { fromVersionId: previous?.id ?? null, toVersionId: versionId },
      });
      learnFrom(candidate, 'promoted', promotionLesson(candidate, version.label));
      ledger.changed('lineage', agentId, agentId);
      return { candidate, lineage, version };
    });

  const assertRollbackTarget = ({ agentId, activeVersionId, baselineVersionId }: AgentLineage, versionId: string) => {
    const target = repo.requireVersion(versionId);
    const { label, status } = found(
      target.agentId === agentId ? target : null,
      `version ${versionId} of agent ${agentId}`,
    );
    if (versionId === activeVersionId) throw new EvolutionError('BAD_STATE', `${label} is already the active version.`);
    if (versionId !== baselineVersionId && status !== 'PROMOTED' && status !== 'ARCHIVED') {
      throw new EvolutionError('BAD_STATE', `Cannot roll back to a version in status ${status}.`);
    }
    if (status !== 'PROMOTED') assertTransition(status, 'PROMOTED');
  };

  /** The user's alone. A pause stays in force. */
  const rollback = ({ agentId, toVersionId, reason }: Input<'evolution:rollback'>) =>
    ledger.atomically(() => {
      const old = repo.requireLineage(agentId);
      assertRollbackTarget(old, toVersionId);
      repo.setVersionStatus(toVersionId, 'PROMOTED', now());
      const { lineage, previous, version } = activate(old, toVersionId, 'ROLLED_BACK');

      const candidates = repo.listCandidates(agentId);
      const [undone, restored] = [previous?.id, toVersionId].map((id) =>
        candidates.find((one) => one.versionId === id),
      );
      if (undone) repo.putCandidate({ ...undone, status: 'ROLLED_BACK', updatedAt: now() });
      if (restored) repo.putCandidate({ ...restored, status: 'PROMOTED', updatedAt: now() });

      const subject = { agentId, candidateId: undone?.id ?? null };
      decide({ ...subject, verdict: 'rollback', actor: 'user', reason });
      ledger.event({
        ...subject,
        versionId: toVersionId,
        kind: 'rolled_back',
        actor: 'user',
        message: `Rolled back from ${previous?.label ?? '?'} to ${version.label}: ${reason}`,
        data: { fromVersionId: previous?.id ?? null, toVersionId, reason },
      });
      if (previous) {
        const taught = { problem: reason, lesson: reason, solution: `Rollback to ${version.label}` };
        lessons.remember({ ...subject, ...taught, fromVersionId: previous.id, toVersionId, result: 'rolled_back' });
      }
      ledger.changed('lineage', agentId, agentId);
      return { lineage, version };
    });

  const feedback = ({ executionId, rating, comment }: Input<'evolution:feedback'>) => {
    const rated = collector.setFeedback(executionId, { rating, comment, at: now() });
    const execution = found(rated, `execution ${executionId}`);
    const { agentId, versionId } = execution;
    const message = `User feedback: ${rating}.`;
    ledger.event({ agentId, versionId, kind: 'feedback_recorded', actor: 'user', message, data: { executionId } });
    return { execution };
  };

  return { approve, reject, promote, rollback, feedback, settled: () => lessons.settled() };
};
