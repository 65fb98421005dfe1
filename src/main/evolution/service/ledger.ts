/** The one place that moves a candidate, writes an event and sends a notice. */
import { randomUUID } from 'node:crypto';
import type { EvolutionCandidate, EvolutionEvent } from '@halvek/shared/domain/evolution/candidate';
import type { EvolutionVersionStatus } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { EvolutionChangedKind } from '@halvek/shared/domain/evolution/views';
import type { EvolutionView } from '../../state/evolutionFeed/attach.ts';
import { sameValue } from '../genome/identity.ts';
import { assertTransition } from '../genome/transitions.ts';
import type { EvolutionRepository } from '../store/repository.ts';

/** An event to be recorded. Its actor is the engine unless it names another. */
type Entry = Pick<EvolutionEvent, 'agentId' | 'kind' | 'message'> & Partial<Omit<EvolutionEvent, 'id' | 'at'>>;

/** Whom an event about a candidate names. */
export const about = ({ agentId, versionId, id }: EvolutionCandidate) => ({ agentId, versionId, candidateId: id });

export type Ledger = ReturnType<typeof createLedger>;

export const createLedger = (
  repo: EvolutionRepository,
  { now, onChanged }: Pick<EvolutionView, 'now' | 'onChanged'>,
) => {
  /** What waits for the open transaction; null while there is none. */
  let waiting: (() => void)[] | null = null;

  const afterCommit = (effect: () => void): void => {
    if (waiting) waiting.push(effect);
    else effect();
  };

  /** All of its writes or none. One that is begun within another is a part of that. */
  const atomically = <T>(change: () => T): T => {
    if (waiting) return change();
    const effects: (() => void)[] = (waiting = []);
    let result: T;
    try {
      result = repo.transaction(change);
    } finally {
      waiting = null;
    }
    for (const effect of effects) effect();
    return result;
  };

  const changed = (kind: EvolutionChangedKind, agentId: string | null, id: string | null) =>
    afterCommit(() => {
      try {
        onChanged({ kind, agentId, id });
      } catch (error) {
        console.error('[evolution] change listener failed:', error);
      }
    });

  /** Stores an event without a notice, for a caller that sends its own. */
  const append = (entry: Entry): string => {
    const id = randomUUID();
    repo.appendEvent({ versionId: null, candidateId: null, actor: 'engine', data: {}, ...entry, id, at: now() });
    return id;
  };

  const event = (entry: Entry): string => {
    const id = append(entry);
    changed('event', entry.agentId, id);
    return id;
  };

  /** The candidate's version moves with it. */
  const moveCandidate = (candidate: EvolutionCandidate, status: EvolutionVersionStatus): EvolutionCandidate =>
    atomically(() => {
      assertTransition(candidate.status, status);
      const moved = { ...candidate, status, updatedAt: now() };
      repo.putCandidate(moved);
      if (repo.getVersion(moved.versionId)) repo.setVersionStatus(moved.versionId, status, moved.updatedAt);
      changed('candidate', moved.agentId, moved.id);
      return moved;
    });

  /** A move by the engine, which the timeline shows as such. */
  const advance = (candidate: EvolutionCandidate, to: EvolutionVersionStatus, why?: string): EvolutionCandidate =>
    atomically(() => {
      const from = candidate.status;
      const moved = moveCandidate(candidate, to);
      const message = `${from} → ${to}${why ? `: ${why}` : ''}`;
      event({ ...about(moved), kind: 'status_changed', message, data: { from, to } });
      return moved;
    });

  const leaveForUser = (candidate: EvolutionCandidate, message: string, data: { verdict: string } | { via: string }) =>
    void event({ ...about(candidate), kind: 'status_changed', message, data: { awaitingApproval: true, ...data } });

  const recordSettingsChange = (before: EvolutionSettings, after: EvolutionSettings): void => {
    const keys = Object.keys(after) as (keyof EvolutionSettings)[];
    const fields = keys.filter((key) => !sameValue(before[key], after[key])).sort();
    if (fields.length === 0) return changed('settings', null, null);
    const message = `Evolution settings changed: ${fields.join(', ')}`;
    const id = append({ agentId: null, kind: 'settings_changed', actor: 'user', message, data: { fields } });
    changed('settings', null, id);
  };

  return {
    atomically,
    afterCommit,
    changed,
    append,
    event,
    moveCandidate,
    advance,
    leaveForUser,
    recordSettingsChange,
  };
};
