/** How the app asks the decision service, and reads its answers. Whoever gets no decision goes on by fixed rules. */
import { own } from '@halvek/shared/values';
import { isOvixScoreOnRubric, type OvixAnswerRejection } from './filter.ts';
import type { OvixGateConfig, OvixGates, OvixGateVerdict } from './gate.ts';
import type { OvixAnswers, OvixModel, OvixQuestions, OvixState, OvixUsage } from './protocol.ts';

export interface OvixPort {
  start(): void;
  stop(): Promise<void>;
  /** Whether it is worth building an ask. None ever waits for a connection. */
  isReady(): boolean;
  stats(): OvixStats;
  /** Never rejects, and takes no longer than the deadline and 150 ms. */
  ask(ask: OvixAsk): Promise<OvixDecision | null>;
  /** As `ask`, and tells why there is no decision. */
  askDetailed(ask: OvixAsk): Promise<OvixAskOutcome>;
}

export interface OvixServiceCredentials {
  baseUrl: string;
  key: string;
  deviceId: string;
}

/** Only questions, state, model and deadline are sent; the first two without secrets, queries and home paths. */
export interface OvixAsk {
  questions: OvixQuestions;
  state: OvixState;
  /** Which answers the caller will act on. Every choice needs a guard here. */
  gates?: OvixGates | undefined;
  gateConfig?: Partial<OvixGateConfig> | undefined;
  model?: OvixModel | undefined;
  deadlineMs?: number | undefined;
  /** Names the ask to whoever hears of fallbacks. */
  label?: string | undefined;
  signal?: AbortSignal | undefined;
  /** Takes no answer that another ask has got or waits for, and leaves none. */
  noCache?: boolean | undefined;
}

export interface OvixDecision {
  model: string;
  /** The answers that fit their questions, however unsure. */
  raw: OvixAnswers;
  rejected: Record<string, OvixAnswerRejection>;
  /** The answers that are sure enough to act on. */
  accepted: OvixAnswers;
  gate: Record<string, OvixGateVerdict>;
  usage: OvixUsage;
  upstreamMs?: number;
  cached: boolean;
  elapsedMs: number;
}

const FALLBACK_REASONS = [
  'disabled',
  'no_credentials',
  'not_connected',
  'busy',
  'invalid_ask',
  'timeout',
  'canceled',
  'disconnected',
  'error_frame',
  'malformed_answer',
] as const;
export type OvixFallbackReason = (typeof FALLBACK_REASONS)[number];

/** How long each step has taken, as far as it was measured. */
export interface OvixTiming {
  totalMs: number;
  redactionMs?: number;
  validationMs?: number;
  serializationMs?: number;
  transportMs?: number;
  responseParseMs?: number;
  upstreamMs?: number;
  overheadMs?: number;
}

export type OvixAskOutcome = (
  | { decision: OvixDecision; fallback: null }
  | { decision: null; fallback: OvixFallbackReason }
) & { timing?: OvixTiming };

export const emptyOvixStats = () => ({
  asks: 0,
  decisions: 0,
  fallbacks: Object.fromEntries(FALLBACK_REASONS.map((reason) => [reason, 0])) as Record<OvixFallbackReason, number>,
  errorCodes: {} as Record<string, number>,
  gateRejections: {} as Record<string, number>,
  cacheHits: 0,
  dedupeHits: 0,
  connects: 0,
  disconnects: 0,
  lateAnswers: 0,
  upstreamMsTotal: 0,
});
export type OvixStats = ReturnType<typeof emptyOvixStats>;

export const ovixChoice = (decision: OvixDecision | null, name: string): string | null => {
  const answer = decision && own(decision.accepted, name);
  return answer?.type === 'choice' ? answer.choice : null;
};

export const ovixScore = (decision: OvixDecision | null, name: string): number | null => {
  const answer = decision && own(decision.accepted, name);
  return answer?.type === 'score' ? answer.score : null;
};

const noulIn = (answers: OvixAnswers | undefined, name: string) => {
  const answer = answers && own(answers, name);
  return answer?.type === 'noul' ? answer.noul : null;
};
export const ovixNoul = (decision: OvixDecision | null, name: string): number | null =>
  noulIn(decision?.accepted, name);
/** Whatever the gate has said of it: for a rule that also acts on a clear no. */
export const ovixRawNoul = (decision: OvixDecision | null, name: string): number | null => noulIn(decision?.raw, name);

/** The nearest whole level; null for a score that is off the rubric. */
export const ovixRubricLevel = (score: number | null | undefined, levels: number): number | null =>
  typeof score === 'number' && isOvixScoreOnRubric(score, levels) ? Math.round(score) : null;
