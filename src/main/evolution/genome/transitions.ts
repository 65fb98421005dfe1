import type { EvolutionVersionStatus as Status } from '@halvek/shared/domain/evolution/genome';
import { EvolutionError } from '../error.ts';

/** For candidates and versions alike. */
const TRANSITIONS: Readonly<Record<Status, readonly Status[]>> = {
  DRAFT: ['CANDIDATE', 'REJECTED'],
  CANDIDATE: ['TESTING', 'REJECTED'],
  TESTING: ['BENCHMARKING', 'REJECTED'],
  BENCHMARKING: ['REVIEW', 'REJECTED'],
  REVIEW: ['APPROVED', 'TESTING', 'REJECTED'],
  APPROVED: ['PROMOTED', 'REJECTED'],
  PROMOTED: ['ARCHIVED', 'ROLLED_BACK'],
  REJECTED: [],
  ARCHIVED: ['PROMOTED'],
  ROLLED_BACK: ['PROMOTED'],
};

export const canTransition = (from: Status, to: Status): boolean => TRANSITIONS[from].includes(to);

export const assertTransition = (from: Status, to: Status): void => {
  if (!canTransition(from, to)) throw new EvolutionError('BAD_STATE', `Illegal evolution transition ${from} → ${to}.`);
};
