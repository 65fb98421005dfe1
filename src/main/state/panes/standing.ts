/** Who is at work, and what of it is news to a maestro. Whoever waits for panes, wakes a maestro or closes one, asks this. */
import type { PaneStatus } from '@halvek/shared/domain/pane';

export type Standing =
  | 'works'
  | 'rests'
  /** It goes on once its question is answered. */
  | 'asks'
  /** Its program has ended, or the pane is gone. */
  | 'ended';

/** `hasMore`: a prompt waits in its line, or is on its way. */
export const standingOf = (status: PaneStatus | undefined, hasMore: boolean): Standing => {
  if (status === 'waiting_for_input') return 'asks';
  if (status === undefined || status === 'done' || status === 'error') return 'ended';
  return status === 'idle' && !hasMore ? 'rests' : 'works';
};

interface Seen {
  standing: Standing;
  /** The maestro has heard of it as it stands. */
  isKnown: boolean;
  /** It has told how its work ends, or was given none yet. */
  isExpectedToRest: boolean;
  /** Only the person can answer: it asks for a password, or the maestro has asked the person and waits. */
  isForPerson: boolean;
}

export const isNews = ({ standing, isKnown, isExpectedToRest, isForPerson }: Seen): boolean => {
  if (standing === 'works') return false;
  if (standing === 'asks' && !isForPerson) return true; // until it is answered: the pane waits for the maestro
  return !isKnown && !(standing === 'rests' && isExpectedToRest);
};
