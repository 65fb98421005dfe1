/** The maestro decides in the engine's name, never in the user's. */
import type { EvolutionCandidate } from '@halvek/shared/domain/evolution/candidate';
import { EvolutionError } from '../error.ts';
import type { MaestroDecision } from '../tools.ts';
import type { EngineContext } from './contract.ts';
import { assertEnabled } from './jobs.ts';
import { benchmarkAndDecide } from './trial.ts';

const badState = (message: string) => new EvolutionError('BAD_STATE', message);
const usersAlone = (why: string) =>
  new EvolutionError('APPROVAL_REQUIRED', `${why} Use await_approval and tell the user.`);

/** Does it, and gives the note for the maestro. */
type Act = (context: EngineContext, candidate: EvolutionCandidate, reason: string) => string;

const putInForce =
  (action: 'apply' | 'promote'): Act =>
  ({ actions, ledger, settings }, candidate, reason) => {
    const { autonomy, autoPromote } = settings();
    const { id: candidateId, status } = candidate;
    if (autonomy !== 'autonomous') throw usersAlone('Autonomy is "suggest": only the user approves and promotes.');
    const approvesFirst = action === 'apply' && status === 'REVIEW';
    if (!approvesFirst && status !== 'APPROVED') {
      throw badState(
        `Candidate is ${status}: ${action} needs it in ${action === 'apply' ? 'REVIEW or ' : ''}APPROVED.`,
      );
    }
    if (!approvesFirst && !autoPromote) throw usersAlone('Auto-promote is off: only the user promotes a candidate.');

    return ledger.atomically(() => {
      const standard = autoPromote ? 'Applied by the maestro.' : 'Approved by the maestro.';
      if (approvesFirst) actions.approve({ candidateId, reason: reason || standard }, 'engine');
      if (autoPromote) return `${actions.promote({ candidateId }, 'engine').version.label} is now active.`;
      const message = 'The maestro approved it; auto-promote is off — waiting for you to promote it.';
      ledger.leaveForUser(candidate, message, { via: 'maestro' });
      return 'Approved. Auto-promote is off: only the user can promote it — tell the user.';
    });
  };

const ACTS: Record<MaestroDecision['action'], Act> = {
  apply: putInForce('apply'),
  promote: putInForce('promote'),

  reject({ actions }, { id: candidateId }, reason) {
    if (!reason) throw badState('A rejection needs a reason.');
    actions.reject({ candidateId, reason }, 'engine');
    return 'Rejected.';
  },

  await_approval({ ledger }, candidate, reason) {
    if (candidate.status !== 'REVIEW') throw badState(`Candidate is ${candidate.status}, not in REVIEW.`);
    const message = `The maestro left this for the user to decide${reason ? `: ${reason}` : '.'}`;
    ledger.leaveForUser(candidate, message, { via: 'maestro' });
    return 'Left in REVIEW for the user.';
  },

  test(context, candidate) {
    const { agentId, status } = candidate;
    if (status !== 'CANDIDATE' && status !== 'REVIEW') {
      throw badState(`Only a CANDIDATE or REVIEW candidate can be (re)benchmarked; it is ${status}.`);
    }
    if (context.jobs.isRunning(agentId)) throw badState('A job for this agent is already running.');
    context.jobs.track(agentId, () => benchmarkAndDecide(context, candidate));
    return 'Benchmark started; follow it with evolution_status.';
  },
};

export const decideAsMaestro = (context: EngineContext, { candidateId, action, reason }: MaestroDecision) => {
  assertEnabled(context);
  const candidate = context.repo.requireCandidate(candidateId);
  if (context.settings().autonomy === 'observe') {
    throw badState('Autonomy is "observe": evolutions are only observed, never decided.');
  }
  const note = ACTS[action](context, candidate, reason.trim());
  return { candidate: context.repo.requireCandidate(candidateId), note };
};
