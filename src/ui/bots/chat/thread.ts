/**
 * From the flat rows of a conversation to what the chat shows. The person's message that starts a run is the run: its id
 * is the `runId` of the bot's messages and login requests, and the `rootMessageId` of every hop beneath it.
 */
import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { WebLoginRequest } from '@halvek/shared/domain/web/login';
import { byHop, isLive } from '../delegation/hops.ts';
import type { Activity, BotsState, Search } from '../store/bots.ts';

interface TextBlock {
  kind: 'text';
  key: string;
  /** A piece of a message keeps the message's id. */
  message: BotMessage;
}
interface LoginBlock {
  kind: 'login';
  key: string;
  request: WebLoginRequest;
}
export type TurnBlock =
  | TextBlock
  | LoginBlock
  | { kind: 'hop'; key: string; delegation: BotDelegation }
  | { kind: 'search'; key: string; search: Search };

export interface Turn {
  kind: 'turn';
  key: string;
  runId: string;
  blocks: TurnBlock[];
  running: boolean;
}
export type ThreadItem =
  | Turn
  | LoginBlock
  | { kind: 'user' | 'system' | 'delegated'; key: string; message: BotMessage };

/** The rows of one conversation. */
interface ThreadInput {
  messages: readonly BotMessage[];
  delegations: readonly BotDelegation[];
  loginRequests?: readonly WebLoginRequest[];
  activeRunId?: string | undefined;
  searches?: BotsState['searches'];
  offsets?: BotsState['textOffsets'];
}

type Timed = [at: number, block: TurnBlock];

/** A hop that was made this much before a search still belongs to it: two clocks were read. */
const SEARCH_SLACK_MS = 50;

const textBlock = (message: BotMessage, piece = ''): TextBlock => ({
  kind: 'text',
  key: `t-${message.id}${piece}`,
  message,
});
const loginBlock = (request: WebLoginRequest): LoginBlock => ({ kind: 'login', key: `l-${request.id}`, request });

export const buildThread = (input: ThreadInput): ThreadItem[] => {
  const { messages, loginRequests = [], activeRunId, searches = {}, offsets = {} } = input;
  const textsOf = Map.groupBy(
    messages.filter(({ role }) => role === 'bot'),
    ({ runId }) => runId,
  );
  const hopsOf = Map.groupBy(input.delegations.toSorted(byHop), ({ rootMessageId }) => rootMessageId);
  const loginsOf = Map.groupBy(loginRequests, ({ runId }) => runId);
  /** In a run that this bot only helps with, the searches of the others are not its own. */
  const helperIn = new Map(messages.flatMap((one) => (one.inboundDelegationId ? [[one.runId, one.botId]] : [])));
  const items: ThreadItem[] = [];
  const emitted = new Set<string>();

  const addTurn = (runId: string) => {
    if (emitted.has(runId)) return;
    const running = runId === activeRunId;
    const hops = hopsOf.get(runId) ?? [];
    const orphans = (searches[runId] ?? []).filter(
      ({ botId, at }) =>
        (helperIn.get(runId) ?? botId) === botId &&
        !hops.some((hop) => hop.fromBotId === botId && hop.createdAt >= at - SEARCH_SLACK_MS),
    );
    const timed: Timed[] = [
      ...timedTexts(withoutRetried(textsOf.get(runId) ?? []), hops, offsets, running),
      ...hops.map((delegation): Timed => [
        delegation.createdAt,
        { kind: 'hop', key: `h-${delegation.id}`, delegation },
      ]),
      ...orphans.map((search): Timed => [search.at, { kind: 'search', key: `q-${runId}-${search.at}`, search }]),
      ...(loginsOf.get(runId) ?? []).map((request): Timed => [request.createdAt, loginBlock(request)]),
    ];
    if (timed.length === 0 && !running) return;
    emitted.add(runId);
    const blocks = timed.sort(([a], [b]) => a - b).map(([, block]) => block);
    items.push({ kind: 'turn', key: `turn-${runId}`, runId, blocks, running });
  };

  for (const message of messages) {
    if (message.role === 'user') items.push({ kind: 'user', key: `u-${message.id}`, message });
    if (message.role === 'system') {
      items.push({ kind: message.inboundDelegationId ? 'delegated' : 'system', key: `s-${message.id}`, message });
    }
    addTurn(message.role === 'user' ? message.id : message.runId);
  }
  if (activeRunId) addTurn(activeRunId);
  const loose = loginRequests.filter(({ runId }) => !emitted.has(runId)).sort((a, b) => a.createdAt - b.createdAt);
  return [...items, ...loose.map(loginBlock)];
};

/** A failure that is tried again by itself is one no more once that has begun. Pictures that it has made stay. */
const withoutRetried = (texts: BotMessage[]) =>
  texts.filter(
    ({ retryAfterSec, images }, at) => retryAfterSec === null || images.length > 0 || at === texts.length - 1,
  );

/** One message holds all that a bot says in its turn, also around its hops. */
const timedTexts = (
  texts: BotMessage[],
  hops: BotDelegation[],
  offsets: BotsState['textOffsets'],
  running: boolean,
): Timed[] => {
  const whole = (message: BotMessage): Timed => [message.createdAt, textBlock(message)];
  const last = texts.at(-1);
  if (!last || !hops[0]) return texts.map(whole);
  const watched = new Set(hops.filter(({ id }) => offsets[id]?.messageId === last.id));
  if (watched.size === 0 && (running || last.createdAt > hops[0].createdAt)) return texts.map(whole);
  // A stored message has the time of its end. What was asked again after that is not within it.
  const isWithin = (hop: BotDelegation) =>
    watched.size === 0 || watched.has(hop) || last.status === 'streaming' || hop.createdAt <= last.createdAt;
  return [...texts.slice(0, -1).map(whole), ...splitSpanning(last, hops.filter(isWithin), offsets)];
};

/**
 * A piece before a hop has no pictures: they stand at the end. Always the same lists, or `sameTurn` would find such a
 * turn changed each time.
 */
const BEFORE_HOP = { status: 'complete', images: [], cards: [] } satisfies Partial<BotMessage>;

/** What was written when a hop began stands before it, the rest after the last. The first piece keeps the key. */
const splitSpanning = (message: BotMessage, hops: BotDelegation[], offsets: BotsState['textOffsets']): Timed[] => {
  const pieces: Timed[] = [];
  let from = 0;
  for (const [index, hop] of hops.entries()) {
    const record = offsets[hop.id];
    const to = record?.messageId === message.id ? Math.max(from, record.offset) : from;
    const piece: BotMessage = { ...message, ...BEFORE_HOP, text: message.text.slice(from, to) };
    if (piece.text.trim()) pieces.push([hop.createdAt - 0.5, textBlock(piece, index === 0 ? '' : `~${index}`)]);
    from = to;
  }
  const text = message.text.slice(from);
  // Also without words, the end says that the turn has failed or was stopped, and carries its pictures.
  const pictures = [...message.images, ...(message.cards ?? [])];
  if (text.trim() || message.status === 'error' || message.status === 'canceled' || pictures.length > 0) {
    const at = Math.max(hops.at(-1)!.createdAt + 0.5, message.createdAt);
    pieces.push([at, textBlock({ ...message, text }, from === 0 ? '' : `~${hops.length}`)]);
  }
  return pieces;
};

export const itemsOfRun = (items: readonly ThreadItem[], runId: string): ThreadItem[] =>
  items.filter((item) => (item.kind === 'turn' ? item.runId : 'message' in item && item.message.runId) === runId);

/** Whether a turn can stay as it is drawn. Rows are never changed in place; only pieces of a text are made anew. */
export const sameTurn = (a: Turn, b: Turn): boolean => {
  const contents = ({ blocks }: Turn): unknown[] =>
    blocks.flatMap((block) => Object.values(block.kind === 'text' ? { ...block.message, key: block.key } : block));
  const [before, after] = [contents(a), contents(b)];
  return a.running === b.running && before.length === after.length && before.every((value, at) => value === after[at]);
};

export type TraceNode =
  | TextBlock
  | LoginBlock
  | { kind: 'trace'; key: string; hops: BotDelegation[]; searches: Search[] };

/** Hops and searches that follow each other are one trace. */
export const toNodes = (blocks: readonly TurnBlock[]): TraceNode[] => {
  const nodes: TraceNode[] = [];
  for (const block of blocks) {
    if (block.kind === 'text' || block.kind === 'login') {
      nodes.push(block);
      continue;
    }
    let trace = nodes.at(-1);
    if (trace?.kind !== 'trace')
      nodes.push((trace = { kind: 'trace', key: `trace-${block.key}`, hops: [], searches: [] }));
    if (block.kind === 'hop') trace.hops.push(block.delegation);
    else trace.searches.push(block.search);
  }
  return nodes;
};

export type ThinkingPhase =
  | { kind: 'login' | 'access' | 'writing' | 'thinking' | 'queued' }
  | { kind: 'approval' | 'waiting'; botId: string }
  | { kind: 'tool'; tool: string }
  | { kind: 'retrying'; at: number | null };

export const thinkingPhase = (turn: {
  hops: readonly BotDelegation[];
  waitingOnHuman: boolean;
  /** They are signed in: the bot only lacks their permission. */
  isSignedIn?: boolean;
  streamingText: boolean;
  activity: Activity | undefined;
}): ThinkingPhase => {
  if (turn.waitingOnHuman) return { kind: turn.isSignedIn ? 'access' : 'login' };
  const asking = turn.hops.find(({ status }) => status === 'awaiting_approval');
  if (asking) return { kind: 'approval', botId: asking.toBotId };
  // One that has asked back waits for this bot.
  const live = turn.hops.findLast((hop) => isLive(hop) && hop.status !== 'input_required');
  if (live) return { kind: 'waiting', botId: live.toBotId };
  const { tool, retryAt, isQueued } = turn.activity ?? {};
  if (isQueued) return { kind: 'queued' };
  if (retryAt !== undefined) return { kind: 'retrying', at: retryAt };
  // With nobody left to wait for, it has heard from them, and is at its answer.
  if (tool && tool !== 'bot_await') return { kind: 'tool', tool };
  return { kind: turn.streamingText ? 'writing' : 'thinking' };
};
