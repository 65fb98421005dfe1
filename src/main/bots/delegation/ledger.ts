import { clampBotErrorMessage, MAX_DELEGATION_ACTIVITY } from '@halvek/shared/domain/bot/bot';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { Bots } from '../../state/bots/index.ts';
import { BotError } from '../../state/core/errors.ts';
import { InactivityClock } from '../../cli/headless/inactivityClock.ts';
import { isOpen, leftQueue } from './guards.ts';

export type Ending =
  | { status: 'completed'; result: NonNullable<BotDelegation['result']> }
  | { status: 'failed' | 'canceled' | 'rejected' | 'expired'; code: string; message: string };

/** Whether the bot that has asked has something to read. */
export const hasNews = (row: BotDelegation): boolean => !isOpen(row) || row.status === 'input_required';

/** The rows of all requests between bots: each change is stored and shown, and wakes those who wait for it. */
export class Ledger {
  readonly #records: Bots;
  readonly #onChange: (row: BotDelegation) => void;
  /** A clock for each open row: first on the person's approval, then on the callee's silence. */
  readonly #clocks = new Map<string, InactivityClock>();
  readonly #waiters = new Set<{ ids: readonly string[]; wake: (row: BotDelegation | null) => void }>();

  constructor(records: Bots, onChange: (row: BotDelegation) => void) {
    this.#records = records;
    this.#onChange = onChange;
  }

  /** To a bot that is not on that side of it, a row does not exist: it cannot probe what others do. */
  require(id: string, side?: { fromBotId: string } | { toBotId: string }): BotDelegation {
    const row = this.#records.getBotDelegation(id);
    const isOwn = !side || ('fromBotId' in side ? row?.fromBotId === side.fromBotId : row?.toBotId === side.toBotId);
    if (!row || !isOwn) throw new BotError(BOT_ERROR_CODES.NOT_FOUND, `delegation ${id} not found`);
    return row;
  }

  /** null when it has ended or is gone. */
  open(id: string): BotDelegation | null {
    const row = this.#records.getBotDelegation(id);
    return row && isOpen(row) ? row : null;
  }

  ofRun(runId: string): BotDelegation[] {
    return this.#records.listBotDelegations({ rootMessageId: runId });
  }

  add(row: BotDelegation): BotDelegation {
    return this.#write('delegation.started', row);
  }

  update(row: BotDelegation, patch: Partial<BotDelegation>): BotDelegation {
    return this.#write('delegation.updated', { ...row, ...patch, updatedAt: Date.now() });
  }

  /** Many of these come, so the page gets the line alone and not the whole ledger again. */
  progress(row: BotDelegation, line: string): void {
    const at = Date.now();
    this.#records.upsertBotDelegation({ ...row, activity: withLine(row, line), updatedAt: at }, { quiet: true });
    const { conversationId, id: delegationId } = row;
    this.#records.pushBotEvent({ type: 'delegation.progress', conversationId, delegationId, line, at });
  }

  /** The one way in which a row ends. */
  settle(row: BotDelegation, ending: Ending): BotDelegation {
    this.clockOf(row.id)?.stop();
    this.#clocks.delete(row.id);
    const outcome =
      ending.status === 'completed'
        ? { result: ending.result }
        : { error: { code: ending.code, message: clampBotErrorMessage(ending.message) } };
    const at = Date.now();
    // What was stopped or refused at once is no news to the caller.
    const isNews = ending.status !== 'canceled' && row.status !== ending.status;
    const isUnread = isNews && ![...this.#waiters].some(({ ids }) => ids.includes(row.id));
    return this.#write('delegation.finished', {
      ...row,
      ...outcome,
      status: ending.status,
      ...leftQueue(row),
      updatedAt: at,
      finishedAt: at,
      isUnread,
    });
  }

  /** Replaces the row's earlier clock. */
  startClock({ id, ttlMs }: BotDelegation, onExpire: (row: BotDelegation) => void): void {
    this.clockOf(id)?.stop();
    const expire = () => {
      const row = this.open(id);
      if (row) onExpire(row);
    };
    this.#clocks.set(id, new InactivityClock(ttlMs, expire));
  }

  clockOf(id: string | null): InactivityClock | undefined {
    return id === null ? undefined : this.#clocks.get(id);
  }

  /** The first of these rows that ends or asks; null when the time is over or nobody waits any more. */
  nextNews(ids: readonly string[], timeoutMs: number, signal: AbortSignal): Promise<BotDelegation | null> {
    return new Promise((resolve) => {
      const wake = (row: BotDelegation | null) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', giveUp);
        this.#waiters.delete(waiter);
        resolve(row);
      };
      const giveUp = () => wake(null);
      const waiter = { ids, wake };
      const timer = setTimeout(giveUp, timeoutMs).unref();
      this.#waiters.add(waiter);
      signal.addEventListener('abort', giveUp);
      if (signal.aborted) giveUp();
    });
  }

  dispose(): void {
    for (const clock of this.#clocks.values()) clock.stop();
    for (const { wake } of this.#waiters) wake(null);
  }

  #write(type: `delegation.${'started' | 'updated' | 'finished'}`, row: BotDelegation): BotDelegation {
    this.#records.upsertBotDelegation(row);
    this.#records.pushBotEvent({ type, conversationId: row.conversationId, delegation: row, at: row.updatedAt });
    this.#onChange(row);
    if (hasNews(row)) for (const { ids, wake } of this.#waiters) if (ids.includes(row.id)) wake(row);
    return row;
  }
}

export const withLine = ({ activity }: BotDelegation, line: string): string[] =>
  [...activity, line].slice(-MAX_DELEGATION_ACTIVITY);
