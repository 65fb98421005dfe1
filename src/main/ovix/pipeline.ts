/** What happens to every ask before the wire and after it, whether the service answers or a script. */
import { definedOnly, own } from '@halvek/shared/values';
import { filterOvixAnswers } from './filter.ts';
import { applyOvixGate, type OvixGateConfig, resolveOvixGateConfig } from './gate.ts';
import { redactOvixQuestions } from './labels.ts';
import { emptyOvixStats, type OvixAsk, type OvixAskOutcome, type OvixFallbackReason } from './port.ts';
import {
  OVIX_LIMITS,
  type OvixAnswerFrame,
  type OvixDecideFrame,
  type OvixLimits,
  type OvixState,
} from './protocol.ts';
import { redactOvixState } from './redact.ts';
import { validateOvixAsk } from './validate.ts';

export type AnswerPayload = Omit<OvixAnswerFrame, 't' | 'id'>;
export type PreparedAsk = ReturnType<AskPipeline['prepare']>;

export interface PipelineOptions {
  /** The bars of all asks that name none. */
  gate?: Partial<OvixGateConfig>;
  log?: (line: string) => void;
  onFallback?: (fallback: { reason: OvixFallbackReason; label?: string; code?: string }) => void;
}

/** The service chooses the codes, so it could fill the memory with them. */
const OVIX_MAX_ERROR_CODES = 32;

/** Calls a hook that only watches: its failure must disturb neither an ask nor the connection. */
export const tell = <T>(hook: ((news: T) => void) | undefined, news: T): void => {
  try {
    hook?.(news);
  } catch {
    // there is nobody left to tell
  }
};

export const safeStr = (error: unknown): string => {
  try {
    return String(error);
  } catch {
    return '[unprintable]';
  }
};

/** The text of an ask's frame; null when the service would close the socket for its size. */
export const decideFrame = (id: string, { ask, questions, state, deadlineMs }: PreparedAsk): string | null => {
  const model = ask.model ? { model: ask.model } : {};
  const text = JSON.stringify({ t: 'decide', id, questions, state, ...model, deadlineMs } satisfies OvixDecideFrame);
  return Buffer.byteLength(text) > OVIX_LIMITS.maxFrameBytes ? null : text;
};

const addOne = (counts: Record<string, number>, key: string) => (counts[key] = (own(counts, key) ?? 0) + 1);

export class AskPipeline {
  readonly stats = emptyOvixStats();
  readonly #options: PipelineOptions;

  constructor(options: PipelineOptions) {
    this.#options = options;
  }

  log(line: string): void {
    tell(this.#options.log, line);
  }

  /** Counts the ask, and makes a fallback of whatever it throws. */
  async run(ask: OvixAsk, steps: () => Promise<OvixAskOutcome>): Promise<OvixAskOutcome> {
    this.stats.asks++;
    try {
      if (!ask.questions) throw new TypeError('an ask needs questions');
      return await steps();
    } catch (error) {
      this.log(`[ovix] ask failed locally: ${safeStr(error)}`);
      return this.fallback(ask, 'invalid_ask');
    }
  }

  /** Scrubs first, so that what is measured is what would be sent. */
  prepare(ask: OvixAsk, limits: OvixLimits, secrets: readonly string[] = []) {
    const startedAt = performance.now();
    const state = redactOvixState(ask.state, { secrets }) as OvixState;
    const { questions, labelMap } = redactOvixQuestions(ask.questions, { secrets });
    const redactedAt = performance.now();
    const config = resolveOvixGateConfig(this.#options.gate, ask.gateConfig);
    const deadlineMs = Math.min(ask.deadlineMs ?? limits.defaultDeadlineMs, limits.maxDeadlineMs);
    const { problems } = validateOvixAsk({ ...ask, state, deadlineMs }, config, limits);
    return {
      ask,
      state,
      questions,
      labelMap,
      config,
      deadlineMs,
      problems,
      startedAt,
      /** The service's own time-out is never waited for: a decision after the caller has moved on is worse than none. */
      budgetMs: deadlineMs + OVIX_LIMITS.clientDeadlineGraceMs,
      timing: { redactionMs: redactedAt - startedAt, validationMs: performance.now() - redactedAt },
    };
  }

  /** Judges answers, in the caller's labels, by this ask's own questions and bars. The caller gets a copy of its own. */
  decide({ ask, config, startedAt }: PreparedAsk, payload: AnswerPayload, cached = false): OvixAskOutcome {
    const { model, answers, usage, upstreamMs } = structuredClone(payload);
    const { answers: raw, rejected } = filterOvixAnswers(answers, ask.questions);
    const { gate, accepted } = applyOvixGate(raw, ask.gates, config);
    const refused = Object.values(gate).flatMap((verdict) => (verdict.accepted ? [] : verdict.reason));
    for (const reason of [...Object.values(rejected), ...refused]) addOne(this.stats.gateRejections, reason);
    this.stats.decisions++;
    this.stats.upstreamMsTotal += upstreamMs ?? 0;
    const times = { ...definedOnly({ upstreamMs }), elapsedMs: Math.round(performance.now() - startedAt) };
    return { decision: { model, raw, rejected, accepted, gate, usage, cached, ...times }, fallback: null };
  }

  fallback(ask: OvixAsk, reason: OvixFallbackReason, code?: string): OvixAskOutcome {
    this.stats.fallbacks[reason]++;
    tell(this.#options.onFallback, { reason, ...definedOnly({ label: labelOf(ask), code }) });
    return { decision: null, fallback: reason };
  }

  countError(code: string): void {
    const { errorCodes } = this.stats;
    const hasRoom = Object.hasOwn(errorCodes, code) || Object.keys(errorCodes).length < OVIX_MAX_ERROR_CODES;
    addOne(errorCodes, hasRoom ? code : 'OTHER');
  }
}

const labelOf = (ask: OvixAsk): string | undefined => {
  try {
    return (typeof ask.label === 'string' && ask.label) || undefined;
  } catch {
    return undefined; // it may be falling back for being no record at all
  }
};
