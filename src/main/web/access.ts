import { botWebAccountsAuthorised } from '@halvek/shared/domain/bot/bot';
import type { WebAccount } from '@halvek/shared/domain/web/account';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import type { LiveTurn } from '../bots/contract.ts';
import { WebSessionError } from '../state/core/errors.ts';
import type { AppState } from '../state/index.ts';
import { accountRevoked } from './browser/refusals.ts';

type State = Pick<AppState, 'bots' | 'web'>;

/** A bot in its live turn. Without a signal, the turn cannot be stopped. */
export type WebCaller = Pick<LiveTurn, 'botId' | 'conversationId' | 'runId' | 'delegationId'> &
  Partial<Pick<LiveTurn, 'signal'>>;
type WebApproval = 'granted' | 'needed' | 'denied';

/** Who may use an account now. Nothing of this is stored. */
export class WebAccess {
  readonly #state: State;
  readonly #turns = new Map<string, { runId: string; calls: number }>();
  /** By bot and account: the one run that the person has allowed. */
  readonly #onceGrants = new Map<string, string>();
  readonly #busy = new Set<string>();
  /** By account: whose steps there build on each other just now. */
  readonly #alone = new Map<string, WebCaller>();
  readonly #removed = new Set<string>();

  constructor(state: State) {
    this.#state = state;
  }

  requireEnabled(): void {
    if (this.#state.web.webSessionGuards().enabled) return;
    throw new WebSessionError(CODES.DISABLED, 'Web sessions are switched off in this install.');
  }

  requireAccount(accountId: string): WebAccount {
    if (this.#removed.has(accountId)) throw accountRevoked();
    return this.#state.web.requireWebAccount(accountId);
  }

  /** From the first step of its removal on. */
  refuseFromNow(accountId: string): void {
    this.#removed.add(accountId);
  }

  /** Before every other check, so that refused calls count too. */
  countCall({ botId, runId }: WebCaller): void {
    this.requireEnabled();
    if (!runId)
      throw new WebSessionError(CODES.NO_SESSION, 'This bot has no live turn, so there is nothing to use the web for.');
    const turn = this.#turns.get(botId);
    const calls = turn?.runId === runId ? turn.calls : 0;
    if (calls >= this.#state.web.webSessionGuards().maxCallsPerTurn) {
      throw new WebSessionError(
        CODES.TURN_LIMIT,
        `You have already used the web ${calls} times in this turn. Tell the user what you found instead.`,
      );
    }
    this.#turns.set(botId, { runId, calls: calls + 1 });
  }

  /** Without a run: the one in which the bot has last used the web. */
  grantOnce(botId: string, accountId: string, runId = this.#turns.get(botId)?.runId): void {
    if (runId) this.#onceGrants.set(`${botId} ${accountId}`, runId);
  }

  dropOnceGrant(botId: string, accountId: string): void {
    this.#onceGrants.delete(`${botId} ${accountId}`);
  }

  approvalOf({ botId, runId }: WebCaller, accountId: string): WebApproval {
    const grant = this.#state.web.webAccountGrant(botId, accountId);
    if (grant) return grant.mode === 'deny' ? 'denied' : 'granted';
    const bot = this.#state.bots.getBot(botId);
    const isAllowed = (bot && botWebAccountsAuthorised(bot)) || this.#onceGrants.get(`${botId} ${accountId}`) === runId;
    return isAllowed ? 'granted' : 'needed';
  }

  /** Gives what is left: whether the bot has still to ask. */
  refuseDenied(caller: WebCaller, { id, label }: WebAccount): Exclude<WebApproval, 'denied'> {
    const approval = this.approvalOf(caller, id);
    if (approval !== 'denied') return approval;
    throw new WebSessionError(CODES.GRANT_DENIED, `You told Evu this bot may never use ${label}.`);
  }

  /** Counts the call, and gives the account if the bot may use it. */
  admit(caller: WebCaller, accountId: string): WebAccount {
    this.countCall(caller);
    return this.permit(caller, accountId);
  }

  /** Gives the account if the bot may use it now. Ask again after each wait: the person may have thought better of it. */
  permit(caller: WebCaller, accountId: string): WebAccount {
    caller.signal?.throwIfAborted();
    this.requireEnabled();
    const account = this.requireAccount(accountId);
    if (this.refuseDenied(caller, account) === 'granted') return account;
    throw new WebSessionError(
      CODES.GRANT_REQUIRED,
      `You may not use ${account.label} yet. Ask with web_login_request and wait: the user confirming that ask is how they allow you.`,
    );
  }

  /** Until the work ends, no bot uses the account's window but by this very caller. */
  async alone<T>(caller: WebCaller, accountId: string, work: () => Promise<T>): Promise<T> {
    this.#alone.set(accountId, caller);
    return work().finally(() => this.#alone.delete(accountId));
  }

  /** One operation at a time uses an account's browser. A second is refused, never queued. Without a caller, it needs no window. */
  async exclusive<T>(accountId: string, work: () => Promise<T>, caller?: WebCaller): Promise<T> {
    const isOthers = caller && (this.#alone.get(accountId) ?? caller) !== caller;
    if (isOthers || this.#busy.has(accountId))
      throw new WebSessionError(CODES.BUSY, 'That account is busy with another page right now.');
    this.#busy.add(accountId);
    return work().finally(() => {
      this.#busy.delete(accountId);
      this.requireAccount(accountId); // removed meanwhile: that is the answer, however the work has ended
    });
  }
}
