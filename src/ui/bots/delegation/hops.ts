/** What cards and inspector read from the rows of delegations. A hop is one such row. */
import { type BotDelegation, isBotDelegationTerminal, isRefusedAtCreation } from '@halvek/shared/domain/bot/delegation';
import { own } from '@halvek/shared/values';
import type { Lookup } from '../texts.ts';

export const mergeDelegations = (
  persisted: readonly BotDelegation[],
  live: Readonly<Record<string, BotDelegation>>,
): BotDelegation[] => {
  const rows = new Map(persisted.map((row) => [row.id, row]));
  for (const row of Object.values(live)) if (row.updatedAt >= (rows.get(row.id)?.updatedAt ?? 0)) rows.set(row.id, row);
  return [...rows.values()];
};

/** A nested hop belongs to the asking bot's thread. Where its run began it shows too: the person may have to approve it. */
export const delegationsOf = (conversationId: string | undefined, rows: readonly BotDelegation[]): BotDelegation[] => {
  const isOwn = (row: BotDelegation) => row.conversationId === conversationId;
  const runs = new Set(
    rows.filter((row) => isOwn(row) && row.parentDelegationId === null).map((row) => row.rootMessageId),
  );
  return rows.filter((row) => isOwn(row) || runs.has(row.rootMessageId));
};

const KINDS = {
  'bots/cycle': 'loop',
  'bots/depth-limit': 'depth',
  'bots/fanout-limit': 'fanout',
  'bots/budget-exhausted': 'budget',
  'bots/run-limit': 'run',
} as const;

/** The limit that has stopped a hop, if one has. */
export const blockedKind = ({ status, error }: BotDelegation) =>
  status === 'failed' && error ? own(KINDS, error.code) : undefined;

const STATUSES = {
  awaiting_approval: 'awaiting',
  submitted: 'queued',
  working: 'working',
  input_required: 'inputRequired',
  completed: 'answered',
  failed: 'failed',
  canceled: 'stopped',
  rejected: 'rejected',
  expired: 'expired',
} as const;
export type HopStatus = (typeof STATUSES)[keyof typeof STATUSES] | 'blocked';

/** A callee that is busy has taken the request, and begins when its own turn is over. */
const isInLine = ({ status, queuePosition }: BotDelegation) => status === 'working' && Boolean(queuePosition);

export const hopStatus = (hop: BotDelegation): HopStatus => {
  if (blockedKind(hop)) return 'blocked';
  return isInLine(hop) ? 'queued' : STATUSES[hop.status];
};

/** A trace with one of these does not fold by itself. */
export const isTrouble = (hop: BotDelegation): boolean => hop.status === 'failed' || hop.status === 'expired';
/** Its answer, or refusal, has not reached the bot that asked: only the card tells of it. */
export const isUnread = (hop: BotDelegation): boolean => hop.isUnread && hop.status === 'completed';
export const isLive = (hop: BotDelegation): boolean => !isBotDelegationTerminal(hop.status);
export const ranHops = (hops: readonly BotDelegation[]): BotDelegation[] =>
  hops.filter((hop) => !isRefusedAtCreation(hop));
export const byHop = (a: BotDelegation, b: BotDelegation): number =>
  a.hopNumber - b.hopNumber || a.createdAt - b.createdAt;

export const elapsedMs = (hop: BotDelegation, now: number): number =>
  Math.max(0, (hop.finishedAt ?? now) - (hop.startedAt ?? hop.createdAt));
export const waitedMs = (hop: BotDelegation): number => Math.max(0, (hop.startedAt ?? 0) - hop.createdAt);
export const totalTokens = ({ usage }: BotDelegation): number => (usage ? usage.inputTokens + usage.outputTokens : 0);

/** 0 for a hop that the turn's own bot has asked for. */
export const levelOf = (hop: BotDelegation, hops: readonly BotDelegation[]): number => {
  let level = 0;
  for (let at: BotDelegation | undefined = hop; at?.parentDelegationId && level < 6; level++) {
    const parentId: string = at.parentDelegationId;
    at = hops.find(({ id }) => id === parentId);
  }
  return level;
};

/** The row keeps the name, for when the bot is deleted. */
export const recordedName = (hop: BotDelegation): string =>
  hop.candidates.find(({ botId }) => botId === hop.toBotId)?.name ?? '—';

export const failureReason = (hop: BotDelegation, calleeExists: boolean) => {
  const code = hop.error?.code;
  if (hop.status === 'expired' || code === 'bots/timeout') return 'timeout';
  if (!calleeExists || code === 'bots/not-found') return 'deleted';
  return code === 'bots/callee-unavailable' || code === 'bots/runtime-unavailable' ? 'unavailable' : 'error';
};

export const isLong = (text: string): boolean => text.length > 150 || text.split('\n').length > 3;

export const seconds = (ms: number): string =>
  ms < 10_000 ? (Math.max(0, ms) / 1000).toFixed(1) : `${Math.round(ms / 1000)}`;
export const compactTokens = (count: number): string =>
  count < 1000 ? `${count}` : `${Number((count / 1000).toFixed(1))}k`;

/** " · 1.8k tokens", or nothing. */
export const tokensSuffix = (t: Lookup, count: number): string =>
  count > 0 ? ` · ${t('bots.delegation.tokens', { count, compact: compactTokens(count) })}` : '';

export const rawTranscript = ({ request, result, error, ...hop }: BotDelegation): string =>
  [
    `objective: ${request.objective}`,
    request.context && `context: ${request.context}`,
    request.expectedOutput && `expected: ${request.expectedOutput}`,
    ...request.constraints.map((constraint) => `constraint: ${constraint}`),
    ...hop.clarifications.flatMap(({ question, answer }) => [
      `${hop.toBotId} asked: ${question}`,
      answer && `${hop.fromBotId} replied: ${answer}`,
    ]),
    ...hop.activity.map((line) => `· ${line}`),
    result && `result: ${result.summary}`,
    ...(result?.caveats ?? []).map((caveat) => `caveat: ${caveat}`),
    ...(result?.sources ?? []).map((source) => `source: ${source}`),
    error && `error: [${error.code}] ${error.message}`,
  ]
    .filter(Boolean)
    .join('\n');
