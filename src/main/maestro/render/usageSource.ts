import { countOf, type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';
import type { MaestroUsage } from '../contract.ts';

/** Counts each process once: by the lines for its requests, or by the totals of its turn, whichever come first. */
export class UsageSource {
  #source: 'unknown' | 'live' | 'turn' = 'unknown';

  processStarted(): void {
    this.#source = 'unknown';
  }

  /** A line of `usageLine`. */
  request({ usage }: JsonObject): MaestroUsage | null {
    if (this.#source === 'turn') return null;
    this.#source = 'live';
    const { input, output, cacheRead, cacheWrite, model, isFast } = objectOf(usage);
    const request = {
      input: countOf(input),
      output: countOf(output),
      cacheRead: countOf(cacheRead),
      cacheWrite: countOf(cacheWrite),
    };
    if (!Object.values(request).some(Boolean)) return null;
    return { ...request, ...(textOf(model) && { model: textOf(model)! }), ...(isFast === true && { isFast }) };
  }

  turnTotal(usage: MaestroUsage | null): MaestroUsage | null {
    if (this.#source === 'live') return null;
    this.#source = 'turn';
    return usage;
  }
}
