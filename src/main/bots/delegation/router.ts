import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotUsage } from '@halvek/shared/domain/bot/conversation';
import { BotDelegation, type BotDelegationRequest } from '@halvek/shared/domain/bot/delegation';
import { type BotApprovalDecision, effectiveBotEdge } from '@halvek/shared/domain/bot/grant';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import { resolveBotModel } from '@halvek/shared/domain/bot/model';
import { cutText } from '@halvek/shared/values';
import type { Bots } from '../../state/bots/index.ts';
import { BotError } from '../../state/core/errors.ts';
import type { DelegationAsks } from '../asks/delegation.ts';
import type { BotTurnContext, TurnNews } from '../contract.ts';
import { renderClarificationAnswer, renderInboundPrompt } from '../prompts/inbound.ts';
import { taskNews } from '../prompts/peerWords.ts';
import { addBotUsage } from '../runtime/usage.ts';
import { Budget } from './budget.ts';
import { hopsUsed, isOpen, maxDepthFor, refusalOf } from './guards.ts';
import { type Ending, hasNews, Ledger, withLine } from './ledger.ts';
import { byLikelihood, peersOf, rankPeers, rerankWithOvix } from './peers.ts';

/** Runs the turns of the bots that are asked. */
export interface BotTaskStarter {
  /** Ends when the turn is accepted, never with the answer. */
  start(row: BotDelegation, prompt: string): Pick<BotDelegation, 'calleeConversationId' | 'queuePosition'>;
  /** Queues the caller's answer as the callee's next turn. */
  deliverClarification(row: BotDelegation, prompt: string): void;
  abort(delegationId: string): void;
  /** The caller does nothing meanwhile, so another turn can have its seat. */
  whileWaiting<T>(context: BotTurnContext, wait: Promise<T>): Promise<T>;
}

interface RouterOptions {
  records: Bots;
  tasks: BotTaskStarter;
  asks: DelegationAsks;
  onChange: (row: BotDelegation) => void;
  onCanceled: (id: string, isByPerson: boolean) => void;
}

type Failure = Exclude<Ending, { status: 'completed' }> & { isByPerson?: boolean };

const canceled = (message: string): Failure => ({ status: 'canceled', code: CODES.CANCELED, message });
const canceledByPerson = (message: string, code: string = CODES.CANCELED): Failure => {
  return { status: 'canceled', code, message, isByPerson: true };
};
const busy = (id: string, state: string) => new BotError(CODES.BUSY, `delegation ${id} ${state}`);
const deepestFirst = (rows: BotDelegation[]) => rows.toSorted((a, b) => b.depth - a.depth);

/** How one bot asks another: whether it may, who must agree, how long it takes, and how it ends. */
export class BotRouter {
  readonly #records: Bots;
  readonly #tasks: BotTaskStarter;
  readonly #asks: DelegationAsks;
  readonly #ledger: Ledger;
  readonly #onCanceled: RouterOptions['onCanceled'];
  /** For as long as any bot works for the run. */
  readonly #runs = new Map<
    string,
    {
      budget: Budget;
      lastFound: Map<string, BotDelegation['candidates']>;
      /** The tasks whose questions it has answered: they may be of an earlier run. */
      answered: Set<string>;
    }
  >();

  constructor({ records, tasks, asks, onChange, onCanceled }: RouterOptions) {
    this.#records = records;
    this.#tasks = tasks;
    this.#asks = asks;
    this.#ledger = new Ledger(records, onChange);
    this.#onCanceled = onCanceled;
  }

  // What the turns report.

  openRun(runId: string): void {
    if (this.#runs.has(runId)) return;
    this.#runs.set(runId, { budget: new Budget(this.#records.botGuards()), lastFound: new Map(), answered: new Set() });
  }

  closeRun(runId: string): void {
    this.#runs.delete(runId);
  }

  /** Gives the number of hops that it has stopped. */
  cancelRun(runId: string): number {
    const stopped = canceledByPerson('the user stopped this request');
    const hops = this.#stopRun(runId, stopped);
    const broughtOn = [...(this.#runs.get(runId)?.answered ?? [])].flatMap((id) => this.#ledger.open(id) ?? []);
    for (const row of broughtOn) this.#cancelTree(row, stopped);
    return hops + broughtOn.length;
  }

  /** It has ended without an answer. What it has only brought on is of an earlier run, and nobody has stopped that. */
  dropRun(runId: string): void {
    this.#stopRun(runId, canceled('the request that it was for has failed'));
  }

  /** Credits are not capped. At the cap the peers stop, not the bot that the person talks to. */
  noteSpend({ runId, delegationId }: BotTurnContext, usage: BotUsage): void {
    const row = delegationId === null ? null : this.#records.getBotDelegation(delegationId);
    if (row) this.#ledger.update(row, { usage: addBotUsage(row.usage, usage) });
    const budget = this.#runs.get(runId)?.budget;
    budget?.spend(usage.usd);
    if (budget?.remainingUsd !== 0) return;
    this.#stopRun(runId, { status: 'failed', code: CODES.BUDGET_EXHAUSTED, message: 'the run reached its cost limit' });
  }

  /** The callee's turn has left the queue, and it is known what an automatic model came to. */
  noteStart(delegationId: string, model: string): void {
    const row = this.#ledger.open(delegationId);
    if (!row || (row.model === model && row.queuePosition === null)) return;
    const startedAt = row.queuePosition === null ? row.startedAt : Date.now(); // its wait in line was no work
    this.#ledger.update(row, { model, queuePosition: null, startedAt });
  }

  /** The callee is not silent. */
  touch(delegationId: string | null): void {
    this.#ledger.clockOf(delegationId)?.touch();
  }

  dispose(): void {
    this.#ledger.dispose();
  }

  // The caller's side.

  /** The `others` come along, the likeliest first: their cards tell a model more than their words tell us. */
  async directorySearch(context: BotTurnContext, query: string, limit = 5) {
    const { botId, runId, conversationId } = context;
    const caller = this.#records.requireBot(botId);
    const { peers, declined } = peersOf(caller, this.#records.listBots(), (peerId) => this.#edge(caller, peerId));
    const chosen = await this.#asks.whichPeer(query, caller, peers);
    const ranked = rerankWithOvix(rankPeers(peers, query), chosen, query);
    const found = ranked.slice(0, limit);
    const unranked = peers.filter((peer) => !ranked.includes(peer));
    const others = [...ranked.slice(limit), ...byLikelihood(unranked, query)];
    const refused = found.length > 0 ? [] : rankPeers(declined, query).slice(0, limit);
    const named = (bots: readonly Bot[]) => bots.map(({ id, name }) => ({ botId: id, name }));
    const matches = named(found);
    this.#runs.get(runId)?.lastFound.set(botId, matches);
    this.#records.pushBotEvent({
      type: 'directory.searched',
      conversationId,
      runId,
      botId,
      query,
      matches,
      declined: named(refused),
      at: Date.now(),
    });
    const withGrant = (peer: Bot) => ({ peer, isGranted: this.#edge(caller, peer.id) === 'always' });
    return { found: found.map(withGrant), others: others.map(withGrant), declined: refused };
  }

  /** A refused request leaves a row too, for its card, and then fails. */
  delegate(context: BotTurnContext, toBotId: string, request: BotDelegationRequest, ttlMs?: number): BotDelegation {
    const caller = this.#records.requireBot(context.botId);
    const callee = this.#records.requireBot(toBotId);
    const guards = this.#records.botGuards();
    const run = this.#runs.get(context.runId);
    const rows = this.#ledger.ofRun(context.runId);
    const edge = this.#edge(caller, toBotId);
    const budgetRemainingUsd = run?.budget.remainingUsd ?? Infinity;
    const refusal = refusalOf({ caller, callee, context, rows, guards, budgetRemainingUsd, edge });
    const candidates = run?.lastFound.get(caller.id) ?? [];
    const now = Date.now();
    const row = this.#ledger.add(
      BotDelegation.parse({
        id: randomUUID(),
        rootMessageId: context.runId,
        conversationId: context.conversationId,
        parentDelegationId: context.delegationId,
        chain: [...context.chain, toBotId],
        depth: context.depth + 1,
        fromBotId: caller.id,
        toBotId,
        hopNumber: hopsUsed(rows) + 1,
        why: cutText(callee.capability.summary || callee.label || callee.description, 280),
        model: resolveBotModel(callee.model),
        candidates: candidates.some(({ botId }) => botId === toBotId)
          ? candidates
          : [...candidates.slice(0, 7), { botId: toBotId, name: callee.name }],
        status: refusal?.status ?? (edge === 'always' ? 'submitted' : 'awaiting_approval'),
        request,
        createdAt: now,
        updatedAt: now,
        ttlMs: Math.min(ttlMs ?? guards.ttlMs, guards.maxTtlMs),
      }),
    );
    if (refusal) {
      this.#ledger.settle(row, refusal);
      throw new BotError(refusal.code, refusal.message);
    }
    this.touch(context.delegationId);
    if (edge === 'always') return this.#dispatch(row);

    const message = `nobody answered the request to let ${caller.name} ask ${callee.name}`;
    this.#ledger.startClock(row, (late) => this.#stop(late, { status: 'expired', code: CODES.TIMEOUT, message }));
    void this.#showRisk(row, caller, callee);
    return row;
  }

  /** The rows that have ended or ask something; none when the time is over. */
  async await(context: BotTurnContext, ids: readonly string[], timeoutMs: number, signal: AbortSignal) {
    const known = ids.map((id) => this.get(context, id)).filter(hasNews);
    if (known.length > 0) return known;
    const ownClock = this.#ledger.clockOf(context.delegationId); // waiting for a peer is no silence
    ownClock?.pause();
    try {
      const row = await this.#tasks.whileWaiting(context, this.#ledger.nextNews(ids, timeoutMs, signal));
      return row ? [row] : [];
    } finally {
      ownClock?.resume();
    }
  }

  get({ botId }: BotTurnContext, id: string): BotDelegation {
    return this.#ledger.require(id, { fromBotId: botId });
  }

  /** What the bot has asked of others for the same matter, and is open, or has ended since it stopped waiting. */
  news({ botId, conversationId, delegationId }: BotTurnContext): TurnNews[] {
    return this.#records
      .listBotDelegations({ conversationId })
      .filter((row) => row.fromBotId === botId && row.parentDelegationId === delegationId)
      .filter((row) => row.isUnread || isOpen(row))
      .map((row) => {
        const text = taskNews(row, this.#records.getBot(row.toBotId)?.name ?? row.toBotId);
        return { text, ...(row.isUnread && { heard: () => this.noteRead(row.id) }) };
      });
  }

  noteRead(id: string): void {
    const row = this.#records.getBotDelegation(id);
    if (row?.isUnread) this.#ledger.update(row, { isUnread: false });
  }

  cancel(context: BotTurnContext, id: string): BotDelegation {
    const row = this.get(context, id);
    return isOpen(row) ? this.#cancelTree(row, canceled('the caller cancelled this task')) : row;
  }

  reply(context: BotTurnContext, id: string, answer: string): BotDelegation {
    const asking = this.get(context, id);
    if (asking.status !== 'input_required') throw busy(id, 'is not waiting for an answer');
    this.openRun(asking.rootMessageId); // the question may have ended it
    this.#runs.get(context.runId)?.answered.add(id);
    const answered = { ...asking.clarifications.at(-1)!, answer, answeredAt: Date.now() };
    this.touch(id);
    const row = this.#ledger.update(asking, {
      status: 'working',
      clarifications: asking.clarifications.with(-1, answered),
    });
    return this.#orUnavailable(row, () => {
      this.#tasks.deliverClarification(row, renderClarificationAnswer(id, this.#nameOfCaller(row), answered));
      return row;
    });
  }

  // The callee's side. What comes for a row that has ended changes nothing.

  /** All of a task but its last answer, for a callee whose session does not know it. */
  taskSoFar(id: string): string {
    const row = this.#ledger.require(id);
    const earlier = row.clarifications.slice(0, -1);
    const answers = earlier.map((round) => renderClarificationAnswer(id, this.#nameOfCaller(row), round));
    return [this.#requestText(row), ...answers, ''].join('\n\n');
  }

  ask(context: BotTurnContext, id: string, question: string): BotDelegation {
    return this.#asCallee(context, id, (row) => {
      const { maxClarifications } = this.#records.botGuards();
      if (row.clarifications.length >= maxClarifications) {
        const message = `${maxClarifications} clarification rounds were already used`;
        return this.#stop(row, { status: 'failed', code: CODES.NEEDS_MORE_INFO, message });
      }
      this.touch(id);
      const asked = { question, answer: null, askedAt: Date.now(), answeredAt: null };
      return this.#ledger.update(row, { status: 'input_required', clarifications: [...row.clarifications, asked] });
    });
  }

  progress(context: BotTurnContext, id: string, line: string): void {
    this.#asCallee(context, id, (row) => {
      this.touch(id);
      this.#ledger.progress(row, line);
      return row;
    });
  }

  /** `ending` is asked only when the row takes it. */
  finish(context: BotTurnContext, id: string, ending: () => Ending): BotDelegation {
    return this.#asCallee(context, id, (row) => this.#ledger.settle(row, ending()));
  }

  // The person's controls.

  decide(id: string, decision: BotApprovalDecision): BotDelegation {
    const row = this.#ledger.require(id);
    if (row.status !== 'awaiting_approval') throw busy(id, 'is not waiting for approval');
    const bothExist = this.#records.getBot(row.fromBotId) && this.#records.getBot(row.toBotId);
    if (decision !== 'once' && bothExist) this.#records.upsertBotGrant(row.fromBotId, row.toBotId, decision);
    if (decision !== 'deny') return this.#dispatch(this.#ledger.update(row, { status: 'submitted' }));
    const message = 'the user declined this delegation';
    return this.#ledger.settle(row, { status: 'rejected', code: CODES.EDGE_DENIED, message });
  }

  /** Makes a new row, so that a late answer to the old one settles nothing. It answers on its card alone. */
  retryDelegation(id: string): BotDelegation {
    const row = this.#ledger.require(id);
    if (isOpen(row)) throw busy(id, 'has not finished yet');
    if (row.status === 'completed') throw busy(id, 'already answered');
    // The old card keeps its button, and a double click would have the work done twice.
    const sameWork = ({ fromBotId, toBotId, parentDelegationId, request }: BotDelegation) => [
      fromBotId,
      toBotId,
      parentDelegationId,
      request,
    ];
    const underWay = this.#ledger
      .ofRun(row.rootMessageId)
      .find((other) => isOpen(other) && isDeepStrictEqual(sameWork(other), sameWork(row)));
    if (underWay) return underWay;
    const context = {
      botId: row.fromBotId,
      conversationId: row.conversationId,
      runId: row.rootMessageId,
      delegationId: row.parentDelegationId,
      chain: row.chain.slice(0, -1),
      depth: Math.max(0, row.depth - 1),
    };
    this.openRun(context.runId);
    return this.delegate(context, row.toBotId, row.request, row.ttlMs);
  }

  skipDelegation(id: string): BotDelegation {
    const row = this.#requireOpen(id);
    const name = this.#records.getBot(row.toBotId)?.name ?? 'that bot';
    return this.#cancelTree(row, canceledByPerson(`the user asked you to answer without ${name}`, CODES.SKIPPED));
  }

  cancelDelegation(id: string): BotDelegation {
    return this.#cancelTree(this.#requireOpen(id), canceledByPerson('the user stopped this task'));
  }

  #requireOpen(id: string): BotDelegation {
    const row = this.#ledger.require(id);
    if (!isOpen(row)) throw busy(id, 'has already finished');
    return row;
  }

  #asCallee({ botId }: BotTurnContext, id: string, change: (row: BotDelegation) => BotDelegation): BotDelegation {
    const row = this.#ledger.require(id, { toBotId: botId });
    return isOpen(row) ? change(row) : row;
  }

  #edge(caller: Bot, peerId: string) {
    return effectiveBotEdge(caller, peerId, this.#records.botGrant(caller.id, peerId));
  }

  #dispatch(submitted: BotDelegation): BotDelegation {
    const caller = this.#records.getBot(submitted.fromBotId);
    const callee = this.#records.getBot(submitted.toBotId);
    if (!caller || !callee) {
      return this.#stop(submitted, { status: 'failed', code: CODES.NOT_FOUND, message: 'that bot no longer exists' });
    }
    this.openRun(submitted.rootMessageId); // on a late approval it is over
    const message = `${callee.name} went silent: no activity for ${Math.round(submitted.ttlMs / 1000)}s`;
    this.#ledger.startClock(submitted, (row) => this.#stop(row, { status: 'expired', code: CODES.TIMEOUT, message }));
    return this.#orUnavailable(submitted, () => {
      const accepted = this.#tasks.start(submitted, this.#requestText(submitted));
      return this.#ledger.update(submitted, { ...accepted, status: 'working', startedAt: Date.now() });
    });
  }

  #requestText(row: BotDelegation): string {
    const callee = this.#records.requireBot(row.toBotId);
    const budget = this.#runs.get(row.rootMessageId)?.budget;
    return renderInboundPrompt({
      delegation: row,
      fromBotName: this.#nameOfCaller(row) ?? 'another bot',
      maxDepth: maxDepthFor(callee, this.#records.botGuards()),
      budgetRemainingUsd: budget?.remainingUsd ?? Infinity,
      wrapUp: budget?.wrapUp ?? false,
    });
  }

  #nameOfCaller({ fromBotId }: BotDelegation): string | null {
    return this.#records.getBot(fromBotId)?.name ?? null;
  }

  /** A callee that cannot take a turn fails its row, not the call. */
  #orUnavailable(row: BotDelegation, handOver: () => BotDelegation): BotDelegation {
    try {
      return handOver();
    } catch (error) {
      return this.#stop(row, { status: 'failed', code: CODES.CALLEE_UNAVAILABLE, message: (error as Error).message });
    }
  }

  /** Only changes what the card shows: it approves nothing, and the card does not wait for it. */
  async #showRisk({ id, request }: BotDelegation, caller: Bot, callee: Bot): Promise<void> {
    const line = await this.#asks.edgeRisk(request.objective, caller, callee);
    const row = this.#ledger.open(id);
    if (line && row?.status === 'awaiting_approval') this.#ledger.update(row, { activity: withLine(row, line) });
  }

  /** Ends the row and its callee's turn. */
  #stop(row: BotDelegation, failure: Failure): BotDelegation {
    const ended = this.#ledger.settle(row, failure);
    if (failure.status === 'canceled') this.#onCanceled(row.id, failure.isByPerson ?? false);
    this.#tasks.abort(row.id);
    return ended;
  }

  #stopRun(runId: string, failure: Failure): number {
    return deepestFirst(this.#ledger.ofRun(runId).filter(isOpen)).map((row) => this.#stop(row, failure)).length;
  }

  #cancelTree(root: BotDelegation, failure: Failure): BotDelegation {
    const rows = this.#ledger.ofRun(root.rootMessageId);
    const below = ({ id }: BotDelegation): BotDelegation[] =>
      rows.filter((row) => row.parentDelegationId === id).flatMap((row) => [row, ...below(row)]);
    for (const row of deepestFirst(below(root).filter(isOpen))) {
      this.#stop(row, { ...canceled('the task it was working for stopped'), isByPerson: failure.isByPerson ?? false });
    }
    return this.#stop(root, failure);
  }
}
