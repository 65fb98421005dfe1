/** What both ends of the talk with the decision service agree on. Each frame is one text message with a JSON object. */
import { z } from 'zod';
import { isObject } from '../common/jsonFields.ts';

export const OVIX_LIMITS = {
  // The service may lower these five in its ready frame, never raise them.
  maxQuestions: 10,
  maxStateBytes: 32_768,
  maxInFlight: 8,
  defaultDeadlineMs: 800,
  maxDeadlineMs: 5000,

  /** A larger one makes the service close the socket, with all other asks on it. */
  maxFrameBytes: 65_536,
  /** What comes in is parsed on the loop that carries key presses. */
  maxInboundBytes: 1_048_576,
  minDeadlineMs: 100,
  clientDeadlineGraceMs: 150,
  pingIntervalMs: 25_000,
  /** The service's own; our pings keep it from running out. */
  idleTimeoutMs: 60_000,
  handshakeTimeoutMs: 10_000,
  readyTimeoutMs: 5000,
  pongTimeoutMs: 10_000,
  startupJitterMs: 5000,
  reconnectBaseDelayMs: 1000,
  reconnectMaxDelayMs: 30_000,
  reconnectJitter: 0.25,
  ticketTtlMs: 30_000,
  ticketRequestTimeoutMs: 10_000,
  reprobeDelayMs: 600_000,
  stableConnectionMs: 30_000,
} as const;

export const OVIX_WS_CLOSE = {
  normal: 1000,
  goingAway: 1001,
  binaryFrame: 1003,
  frameTooLarge: 1009,
  protocolError: 4000,
  tooManyViolations: 4008,
  /** Another socket now serves this device. */
  replaced: 4009,
  idleTimeout: 4010,
  backpressure: 4011,
} as const;

/** The refusals of a ticket that we react to. */
export const OVIX_ERROR_CODES = {
  unavailable: 'OVIX_UNAVAILABLE',
  rateLimited: 'RATE_LIMITED',
  quotaExceeded: 'OVIX_QUOTA_EXCEEDED',
  validation: 'VALIDATION_ERROR',
} as const;

export const OVIX_QUESTION_NAME_RE = /^\w{1,48}$/;
const OVIX_CODE_RE = /^[A-Z\d_]{1,40}$/;
const OVIX_MODEL_NAME_RE = /^[\w.-]{1,40}$/;

// The service must not write what it likes into our log and counters.
export const sanitizeOvixCode = (value: unknown): string =>
  typeof value === 'string' && OVIX_CODE_RE.test(value) ? value : 'UNKNOWN';
export const sanitizeOvixModelName = (value: unknown): string =>
  typeof value === 'string' && OVIX_MODEL_NAME_RE.test(value) ? value : 'unknown';

export const OVIX_TICKET_PATH = '/v1/ovix/ws-tickets';
export const normalizeOvixBaseUrl = (baseUrl: string): string => baseUrl.trim().replace(/\/+$/, '');
export const ovixWsUrl = (baseUrl: string, ticket: string): string =>
  `${normalizeOvixBaseUrl(baseUrl).replace(/^http/i, 'ws')}/v1/ovix/ws?ticket=${encodeURIComponent(ticket)}`;

export const OvixWsTicketResponse = z.object({ ticket: z.string().min(1).max(128), expiresAt: z.int() });

export type OvixModel = 'ovix-latest' | 'ovix-preview';
/** What the questions are about: a text, or a list or record of JSON values. */
export type OvixState = string | object;

export interface OvixChoiceQuestion {
  type: 'choice';
  instructions?: unknown;
  /** The only labels that may be answered, and what each means. */
  criteria: Readonly<Record<string, string | null>>;
}
export interface OvixScoreQuestion {
  type: 'score';
  instructions?: unknown;
  /** At least two levels; the first stands for 0. */
  criteria: readonly (string | null)[];
}
/** Yes or no. It is answered by how much speaks for yes. */
export interface OvixNoulQuestion {
  type: 'noul';
  instructions?: unknown;
  criteria?: { true: string; false: string } | null;
}
export type OvixQuestion = OvixChoiceQuestion | OvixScoreQuestion | OvixNoulQuestion;
export type OvixQuestions = Readonly<Record<string, OvixQuestion>>;

export interface OvixDecideFrame {
  t: 'decide';
  id: string;
  questions: OvixQuestions;
  state: OvixState;
  model?: OvixModel;
  deadlineMs: number;
}
export type OvixClientFrame = OvixDecideFrame | { t: 'cancel'; id: string } | { t: 'ping' };

/** Checks without copying: `z.record` would drop "__proto__", which is a name or a label like any other. */
const recordOf = <T>(entry: z.ZodType<T>) =>
  z.custom<Record<string, T>>(
    (given) =>
      isObject(given) && !Array.isArray(given) && Object.values(given).every((one) => entry.safeParse(one).success),
  );

const probability = z.number().min(0).max(1);
const probabilities = recordOf(z.number()).optional();

const OvixAnswer = z.discriminatedUnion('type', [
  z.looseObject({ type: z.literal('choice'), choice: z.string(), confidence: probability, probabilities }),
  z.looseObject({
    type: z.literal('score'),
    score: z.number(),
    confidence: probability,
    legend: recordOf(z.string()).optional(),
    probabilities,
  }),
  z.looseObject({ type: z.literal('noul'), noul: probability }),
]);
export type OvixAnswer = z.infer<typeof OvixAnswer>;
export const OvixAnswers = recordOf(OvixAnswer);
export type OvixAnswers = z.infer<typeof OvixAnswers>;

const OvixUsage = z.looseObject({ input_tokens: z.number(), output_tokens: z.number() });
export type OvixUsage = z.infer<typeof OvixUsage>;

const deadline = z.int().min(OVIX_LIMITS.minDeadlineMs).max(OVIX_LIMITS.maxDeadlineMs);

export const OvixServerFrame = z.discriminatedUnion('t', [
  z.strictObject({
    t: z.literal('ready'),
    models: z.array(z.string()).max(32),
    maxQuestions: z.int().min(1).max(OVIX_LIMITS.maxQuestions),
    maxStateBytes: z.int().min(1).max(OVIX_LIMITS.maxStateBytes),
    maxInFlight: z.int().min(1).max(OVIX_LIMITS.maxInFlight),
    defaultDeadlineMs: deadline,
    maxDeadlineMs: deadline,
  }),
  z.strictObject({
    t: z.literal('answer'),
    id: z.string(),
    model: z.string(), // the version that has answered, not the name that was asked for
    answers: OvixAnswers,
    usage: OvixUsage,
    upstreamMs: z.number().optional(),
  }),
  z.strictObject({
    t: z.literal('error'),
    id: z.string().optional(), // without one, it is about the socket as a whole
    code: z.string(),
    message: z.string(),
    retryAfterSeconds: z.number().optional(),
  }),
  z.strictObject({ t: z.literal('pong') }),
]);
export type OvixServerFrame = z.infer<typeof OvixServerFrame>;
export type OvixReadyFrame = Extract<OvixServerFrame, { t: 'ready' }>;
export type OvixAnswerFrame = Extract<OvixServerFrame, { t: 'answer' }>;
/** The limits that the service announces. */
export type OvixLimits = Omit<OvixReadyFrame, 't' | 'models'>;
