import { countOf, isObject, type JsonObject, objectOf, textOf } from '../common/jsonFields.ts';
import type { TokenCounts } from '@halvek/shared/domain/pricing';
import type { CliRequest } from './sessionUsage.ts';

/** What Codex writes down for the tier that it shows as "Fast". */
const FAST_TIER = 'priority';

/** Reads in the lines of one rollout what each request has used, on which model and at which tier. */
export class CodexUsage {
  #model: string;
  #isFast = false;
  #total: JsonObject = {};

  constructor(fallbackModel: string) {
    this.#model = fallbackModel;
  }

  /** What a line tells of a request. `used` also holds what was used since the last one, as to compact the context. */
  read(line: JsonObject): { request: CliRequest; used: TokenCounts } | undefined {
    const payload = objectOf(line['payload']);
    if (line['type'] === 'turn_context') this.#model = textOf(payload['model']) || this.#model;
    if (payload['type'] === 'thread_settings_applied')
      this.#isFast = objectOf(payload['thread_settings'])['service_tier'] === FAST_TIER;
    const { total_token_usage: total, last_token_usage: last } = objectOf(payload['info']);
    if (payload['type'] !== 'token_count' || !isObject(total)) return undefined;
    const before = this.#total;
    if (JSON.stringify(total) === JSON.stringify(before)) return undefined; // Codex may write the same count twice
    this.#total = total;
    const [now, then] = [splitCodexUsage(total), splitCodexUsage(before)];
    const isFast = this.#isFast;
    return {
      request: { ...splitCodexUsage(isObject(last) ? last : total), model: this.#model, isFast },
      used: {
        isFast,
        inputTokens: now.inputTokens - then.inputTokens,
        outputTokens: now.outputTokens - then.outputTokens,
        cacheRead: now.cacheRead - then.cacheRead,
        cacheWrite: now.cacheWrite - then.cacheWrite,
      },
    };
  }
}

const splitCodexUsage = (usage: JsonObject): Omit<CliRequest, 'model'> => {
  const contextTokens = countOf(usage['input_tokens']);
  const cacheRead = countOf(usage['cached_input_tokens']);
  const cacheWrite = countOf(usage['cache_write_input_tokens']);
  return {
    inputTokens: Math.max(0, contextTokens - cacheRead - cacheWrite),
    cacheRead,
    cacheWrite,
    outputTokens: countOf(usage['output_tokens']),
    contextTokens,
  };
};
