import { emptyMetrics, type PaneMetrics } from '@halvek/shared/domain/pane';
import { exactUsd, hasKnownPrice, type TokenCounts } from '@halvek/shared/domain/pricing';
import { roundHalfUp } from '@halvek/shared/values';

/** One request to a model, as a CLI has written it down. */
export interface CliRequest extends TokenCounts {
  /** All its input, cached or not. */
  contextTokens: number;
  model: string;
}

/** What a CLI's session has used so far. It can run on several models, and each request has the price of its own. */
export class SessionUsage {
  readonly #metrics = emptyMetrics();
  #usd = 0;

  add(model: string, counts: TokenCounts): void {
    const metrics = this.#metrics;
    metrics.inputTokens += counts.inputTokens;
    metrics.outputTokens += counts.outputTokens;
    metrics.cacheRead += counts.cacheRead;
    metrics.cacheWrite += counts.cacheWrite;
    this.#usd += exactUsd(model, counts);
    if (!hasKnownPrice(model)) metrics.isEstimated = true;
  }

  /** The agent itself has asked the model, which a sub-agent does in a context of its own. */
  requested(contextTokens: number): void {
    this.#metrics.requests++;
    this.#metrics.contextTokens = contextTokens;
    this.#metrics.contextPeak = Math.max(this.#metrics.contextPeak, contextTokens);
  }

  addTurn(): void {
    this.#metrics.turns++;
  }

  /**
   * The CLI itself tells what all until now has cost. After a run that was killed, its sum lacks what that one has spent, so
   * it never falls below what the requests cost at known prices.
   */
  costIs(usd: number): void {
    this.#usd = this.#metrics.isEstimated ? usd : Math.max(usd, this.#usd);
    delete this.#metrics.isEstimated;
  }

  get metrics(): PaneMetrics {
    return { ...this.#metrics, usd: roundHalfUp(this.#usd, 4) };
  }
}
