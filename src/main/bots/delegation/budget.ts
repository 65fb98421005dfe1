import type { BotGuards } from '@halvek/shared/domain/bot/guards';

/** What one message of the person may cost, with all that it sets going. */
export class Budget {
  readonly #capUsd: number;
  readonly #warnAt: number;
  #spentUsd = 0;

  constructor({ budgetUsd, budgetWarnAt }: BotGuards) {
    this.#capUsd = budgetUsd > 0 ? budgetUsd : Infinity;
    this.#warnAt = budgetWarnAt;
  }

  get remainingUsd(): number {
    return Math.max(0, this.#capUsd - this.#spentUsd);
  }

  /** Bots that are asked from now on are told to hurry. */
  get wrapUp(): boolean {
    return this.#spentUsd > 0 && this.#spentUsd >= this.#capUsd * this.#warnAt;
  }

  spend(usd: number): void {
    this.#spentUsd += usd;
  }
}
