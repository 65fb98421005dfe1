import type { BotUsage } from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import { InactivityClock } from '../../cli/headless/inactivityClock.ts';
import type { Session, TurnFailure } from '../../cli/headless/turn.ts';
import { unlessAborted } from '../../common/unlessAborted.ts';
import type { Bots } from '../../state/bots/index.ts';
import type { Costs } from '../../state/costs/index.ts';
import { BotError } from '../../state/core/errors.ts';
import { prepareAttachments } from '../attachments/prepare.ts';
import type { BotTurnContext } from '../contract.ts';
import { turnKey } from '../images/dropBox.ts';
import type { BotRuntimePort, BotTurnEvents, BotTurnOutcome, BotTurnRequest } from './port.ts';
import { roomFor } from './room.ts';
import { Seats } from './seats.ts';
import { type ServersOf, Sessions, type StartSession } from './sessions.ts';
import { botUsage } from './usage.ts';

const DEFAULT_STARTUP_MS = 60_000;

const FAILURE_CODES: Record<TurnFailure['kind'], string> = {
  rateLimited: CODES.RATE_LIMITED,
  silent: CODES.TIMEOUT,
  failed: CODES.RUNTIME_UNAVAILABLE,
};

const seconds = (ms: number) => Math.round(ms / 1000);

/** The one turn of a bot that has left its lane. */
interface RunningTurn {
  hasSeat: boolean;
  /** Fires when it is canceled or over. */
  signal: AbortSignal;
  cli?: Session;
}

/** `wait` gets a signal that also fires when the time is over. */
const within = async <T>(ms: number, signal: AbortSignal, wait: (signal: AbortSignal) => Promise<T>): Promise<T> => {
  const late = new AbortController();
  const clock = new InactivityClock(ms, () => late.abort());
  return wait(AbortSignal.any([signal, late.signal])).finally(() => clock.stop());
};

/**
 * Runs turns on the agent CLIs. A turn waits for its bot's earlier turns, then for a seat, and only then takes a
 * session: so it holds nothing that another needs while it cannot run, and nothing that stopping another would end.
 */
export class BotRuntime implements BotRuntimePort {
  readonly #records: Pick<Bots, 'botGuards' | 'getBot'>;
  readonly #costs: Pick<Costs, 'countBotTurn'>;
  readonly #sessions: Sessions;
  readonly #seats: Seats;
  /** A single seat for each bot. */
  readonly #lanes = new Map<string, Seats>();
  readonly #running = new Map<string, RunningTurn>();

  constructor(
    { bots: records, costs }: { bots: Pick<Bots, 'botGuards' | 'getBot'>; costs: Pick<Costs, 'countBotTurn'> },
    start: StartSession,
    serversOf: ServersOf,
  ) {
    this.#records = records;
    this.#costs = costs;
    this.#sessions = new Sessions(start, serversOf, () => records.botGuards());
    this.#seats = new Seats(() => records.botGuards().maxConcurrentSessions);
  }

  async runTurn(request: BotTurnRequest, events: BotTurnEvents): Promise<BotTurnOutcome> {
    const { ttlMs } = this.#records.botGuards();
    const lane = this.#laneOf(request.bot.id);
    const queuedAt = Date.now();
    if (this.queuePositionFor(request.bot.id) !== null) events.onQueue();
    if (!(await within(ttlMs, request.signal, (signal) => lane.acquire(signal)))) {
      if (request.signal.aborted) return { status: 'canceled' };
      throw new BotError(CODES.TIMEOUT, 'The bot was still busy with an earlier turn when this one ran out of time.');
    }
    const firstSilenceMs = ttlMs - (Date.now() - queuedAt); // waiting wins no second window
    const over = new AbortController();
    const turn: RunningTurn = { hasSeat: false, signal: AbortSignal.any([request.signal, over.signal]) };
    const key = turnKey(request.context);
    this.#running.set(key, turn);
    try {
      await this.#takeSeat(turn);
      if (request.signal.aborted) return { status: 'canceled' };
      if (turn.hasSeat) return await this.#answer(turn, request, events, firstSilenceMs);
      throw new BotError(CODES.CALLEE_UNAVAILABLE, `No bot session became free within ${seconds(ttlMs)}s.`);
    } finally {
      over.abort();
      this.#running.delete(key);
      this.#leaveSeat(turn);
      lane.release();
    }
  }

  queuePositionFor(botId: string): number | null {
    const { taken, waiting } = this.#laneOf(botId);
    return this.#seats.waiting + (taken + waiting || Number(this.#seats.isFull)) || null;
  }

  conversationOf(botId: string): string | null {
    return this.#sessions.conversationOf(botId);
  }

  parkTurn(context: BotTurnContext): () => Promise<void> {
    const turn = this.#running.get(turnKey(context));
    if (!turn) return async () => {};
    const clock = turn.cli?.clock;
    clock?.pause();
    this.#leaveSeat(turn);
    return async () => {
      await this.#takeSeat(turn); // without one it goes on all the same: the peer's answer is in hand
      clock?.resume();
    };
  }

  release(botId: string, conversationId?: string): Promise<void> {
    return this.#sessions.stop(
      (kept) => kept.botId === botId && (conversationId === undefined || kept.conversationId === conversationId),
    );
  }

  shutdown(): Promise<void> {
    return this.#sessions.stop(() => true);
  }

  #laneOf(botId: string): Seats {
    const lane = this.#lanes.get(botId) ?? new Seats(() => 1);
    this.#lanes.set(botId, lane);
    return lane;
  }

  /** A turn owns at most one seat, and none after its end: any other goes back at once. */
  async #takeSeat(turn: RunningTurn): Promise<void> {
    if (turn.hasSeat) return;
    if (!(await within(this.#records.botGuards().ttlMs, turn.signal, (signal) => this.#seats.acquire(signal)))) return;
    if (turn.hasSeat || turn.signal.aborted) this.#seats.release();
    else turn.hasSeat = true;
  }

  #leaveSeat(turn: RunningTurn): void {
    if (turn.hasSeat) this.#seats.release();
    turn.hasSeat = false;
  }

  async #answer(turn: RunningTurn, request: BotTurnRequest, events: BotTurnEvents, firstSilenceMs: number) {
    const { context, signal } = request;
    const { ttlMs } = this.#records.botGuards();
    const bot = this.#records.getBot(context.botId) ?? request.bot; // it may have lost a permission while it waited
    const lease = this.#sessions.lease(bot, context.conversationId, request.fresh);
    const startupMs = Math.min(ttlMs, DEFAULT_STARTUP_MS);
    let keepsSession = false;
    try {
      const session = await within(startupMs, signal, (late) => unlessAborted(lease.started, late));
      if (!session) {
        if (signal.aborted) return { status: 'canceled' } as const;
        const message = `The bot session did not start within ${seconds(startupMs)}s (the agent CLI did not answer).`;
        throw new BotError(CODES.RUNTIME_UNAVAILABLE, message);
      }
      const { cli, model, adapter } = session;
      turn.cli = cli;
      const { text: attached, ...pictures } = await prepareAttachments(request.attachments, adapter);
      const text = request.text + attached;
      let usage: BotUsage | undefined;
      events.onTurnStart(model);
      const end = await cli.run({
        ...pictures,
        text: async (isFresh) => (isFresh ? (await request.recall(roomFor(session) - text.length)) + text : text),
        signal,
        silenceMs: ttlMs,
        firstSilenceMs,
        onDelta: (text) => events.onDelta(text),
        onToolUse: (name, summary) => events.onToolUse(name, summary),
        onRetry: (afterSec) => events.onRetry(afterSec),
        onSpent: (spent) => events.onUsage((usage = botUsage(model, adapter, spent))),
      });
      if (usage) this.#costs.countBotTurn(adapter, model, usage); // also of a turn that failed or was stopped
      // A CLI keeps a message that the provider has refused, such as a damaged picture, and fails on it ever after.
      keepsSession = end.status !== 'error' || end.failure.kind === 'rateLimited';
      if (end.status !== 'error') return end;
      const { kind, ...failure } = end.failure;
      return { status: 'error', error: { ...failure, code: FAILURE_CODES[kind] } } as const;
    } finally {
      lease.giveBack(keepsSession);
    }
  }
}
