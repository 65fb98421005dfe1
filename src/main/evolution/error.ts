import { EVOLUTION_ERROR_CODES } from '@halvek/shared/domain/evolution/settings';
import { DomainError } from '../common/domainError.ts';

export class EvolutionError extends DomainError {
  constructor(kind: keyof typeof EVOLUTION_ERROR_CODES, message: string) {
    super(EVOLUTION_ERROR_CODES[kind], message);
  }
}

/** The model could not be chosen, asked or understood. */
export class EvolutionRuntimeError extends Error {
  override name = 'EvolutionRuntimeError';
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** The record that was looked for; without one, the refusal that names it. */
export const found = <T>(record: T | null | undefined, what: string): T => {
  if (!record) throw new EvolutionError('NOT_FOUND', `Unknown ${what}.`);
  return record;
};
