/** At most one analysis or benchmark runs for an agent. A second is refused, never queued. */
import type { EvolutionContext } from '../contract.ts';
import { EvolutionError, messageOf } from '../error.ts';
import { about } from '../service/ledger.ts';

export const APP_CLOSED = 'the app was closed.';

export const assertEnabled = ({ settings }: EvolutionContext): void => {
  if (!settings().enabled) throw new EvolutionError('DISABLED', 'Agent Evolution is turned off in the settings.');
};

export type Jobs = ReturnType<typeof createJobs>;

export const createJobs = ({ repo, ledger }: EvolutionContext, signal: AbortSignal) => {
  const running = new Map<string, Promise<void>>();

  /** Tells the timeline how a request has ended. It is about the candidate that came of it, if any. */
  const finish = (agentId: string, result: string, message: string, data: Record<string, unknown> = {}): void => {
    const candidate = typeof data.candidateId === 'string' ? repo.getCandidate(data.candidateId) : null;
    const versionId = repo.getLineage(agentId)?.activeVersionId ?? null;
    const subject = candidate ? about(candidate) : { agentId, versionId };
    ledger.event({ ...subject, kind: 'analysis_finished', message, data: { ...data, result } });
  };

  return {
    finish,
    isRunning: (agentId: string) => running.has(agentId),

    /** `subject` goes with the news of a failure. */
    track(agentId: string, job: () => Promise<void>, subject: Record<string, unknown> = {}): void {
      const ended = job()
        .catch((error) => {
          if (!signal.aborted) console.error('[evolution] engine job failed:', error);
          const cause = signal.aborted ? APP_CLOSED : messageOf(error);
          finish(agentId, 'error', `The analysis failed: ${cause}`, subject);
        })
        .catch((error) => console.error('[evolution] the failure was not recorded:', error))
        .finally(() => running.delete(agentId));
      running.set(agentId, ended);
    },

    async whenIdle(): Promise<void> {
      while (running.size > 0) await Promise.all(running.values());
    },
  };
};
