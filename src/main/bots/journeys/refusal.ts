import { BOT_JOURNEY_REFUSALS } from '@halvek/shared/domain/bot/journey';

/** A rule of the board says no. It is thrown, so that nothing of the operation is stored, and ends as a tool's result. */
export class Refusal extends Error {
  readonly code: string;
  /** When a step that came too soon will be possible. */
  readonly readyAt: string | undefined;

  constructor(why: keyof typeof BOT_JOURNEY_REFUSALS, message: string, readyAt?: number) {
    super(message);
    this.code = BOT_JOURNEY_REFUSALS[why];
    this.readyAt = readyAt === undefined ? undefined : new Date(readyAt).toISOString();
  }
}

export const refuse: (...reason: ConstructorParameters<typeof Refusal>) => never = (...reason) => {
  throw new Refusal(...reason);
};

/** What `work` gives, or what `refused` makes of its refusal. */
export const orRefused = <T, R>(work: () => T, refused: (refusal: Refusal) => R): T | R => {
  try {
    return work();
  } catch (error) {
    if (error instanceof Refusal) return refused(error);
    throw error;
  }
};
