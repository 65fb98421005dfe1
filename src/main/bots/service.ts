import { type Bot, type BotUpdateInput, botWebAccountsAuthorised } from '@halvek/shared/domain/bot/bot';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import type { BotActiveRun } from '@halvek/shared/domain/bot/schedule';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import type { ImageStore } from '../cli/images/store.ts';
import type { BotImageHost } from '../mcp/tools/images.ts';
import { BotError } from '../state/core/errors.ts';
import type { AppState } from '../state/index.ts';
import { delegationAsks } from './asks/delegation.ts';
import { Uploads } from './attachments/uploads.ts';
import type { BotRunEnding, BotSeams, BotSendInput, BotTurnContext, LiveTurn } from './contract.ts';
import { isOpen } from './delegation/guards.ts';
import { failInterrupted } from './delegation/interrupted.ts';
import { BotRouter } from './delegation/router.ts';
import { BotImageDropBox, turnKey } from './images/dropBox.ts';
import { DelegationImageLedger } from './images/handBack.ts';
import type { BotRuntimePort } from './runtime/port.ts';
import { addBotUsage } from './runtime/usage.ts';
import { IDLE, type Presence, presenceOf } from './turns/presence.ts';
import { type ThreadReader, threadReader } from './turns/recall.ts';
import { Runs } from './turns/runs.ts';
import { CalleeTasks } from './turns/tasks.ts';
import { type BotTurnResult, Turns } from './turns/turns.ts';

interface BotServiceOptions {
  state: Pick<AppState, 'bots' | 'ovix' | 'panes' | 'web'>;
  runtime: BotRuntimePort;
  files: ImageStore;
  seams: BotSeams;
}

/** Joins all that makes bots answer, and holds the rules that need more than one part of it. */
export class BotService {
  readonly router: BotRouter;
  readonly uploads: Uploads;
  readonly thread: ThreadReader;
  readonly peerImages: DelegationImageLedger;
  readonly imageHost: BotImageHost;
  readonly #options: BotServiceOptions;
  readonly #turns: Turns;
  readonly #runs: Runs;
  readonly #tasks: CalleeTasks;
  readonly #shown = new Map<string, Presence>();
  readonly #lastTurnFailed = new Set<string>();
  #isClosed = false;

  constructor(options: BotServiceOptions) {
    const { state, runtime, files, seams } = options;
    const records = state.bots;
    const images = new BotImageDropBox();
    const asks = delegationAsks(() => state.ovix);
    this.thread = threadReader(records, files);
    const turns = new Turns({
      records,
      runtime,
      images,
      recall: this.thread.recall,
      newsFor: (context) => [...router.news(context), ...(seams.news?.(context) ?? [])],
      takeCards: (...turn) => state.web.takeWebAnswerCards(...turn),
      onSealed: (context, result) => this.#sealed(context, result),
      onWaitChanged: (botId) => this.#showPresence(botId),
    });
    const tasks = new CalleeTasks({
      records,
      turns,
      runtime,
      asks,
      router: () => router,
      requireOpen: () => this.#requireOpen(),
      onChange: ({ context }) => this.#workChanged(context),
    });
    const router: BotRouter = new BotRouter({
      records,
      tasks,
      asks,
      onChange: ({ fromBotId }) => this.#showPresence(fromBotId),
      // Who is signing in just now goes on, unless they have stopped it themselves. Its window tells: they may have left.
      onCanceled: (id, isByPerson) =>
        this.#endSignIns(({ delegationId, paneId }) => {
          return delegationId === id && (isByPerson || state.panes.findPane(paneId)?.closedAt !== null);
        }),
    });
    this.#options = options;
    this.#turns = turns;
    this.#tasks = tasks;
    this.#runs = new Runs({ state, turns, router, files, seams, onChange: (run) => this.#workChanged(run) });
    this.router = router;
    this.uploads = new Uploads(records, files);
    this.peerImages = new DelegationImageLedger(images, files);
    this.imageHost = {
      resolve: ({ botId }) => {
        const turn = botId === null ? null : this.liveTurn(botId);
        const bot = turn && records.getBot(turn.botId);
        return bot ? { ...turn, bot, runId: turnKey(turn) } : { code: 'image/unavailable' };
      },
      count: (key) => images.peek(key).length,
      deliver: (key, image) => images.deliver(key, image),
    };
  }

  /** Never a task that is only queued: its CLI has not been told of it, so no call can be meant for it. */
  liveTurn(botId: string): LiveTurn | null {
    return this.#turns.liveTurn(botId);
  }

  conversationOf(botId: string): string | null {
    return this.#options.runtime.conversationOf(botId);
  }

  send({ conversationId, text: typed, attachmentIds = [], trigger = 'chat' }: BotSendInput) {
    this.#requireOpen();
    const records = this.#options.state.bots;
    const text = typed.trim();
    if (!text && attachmentIds.length === 0) {
      throw new BotError(CODES.NOT_FOUND, 'An empty message has nothing to answer.');
    }
    const conversation = records.getBotConversation(conversationId);
    if (!conversation) throw new BotError(CODES.NOT_FOUND, `conversation ${conversationId} not found`);
    const bot = records.requireBot(conversation.botId);
    const { runs, tasks } = this.#workWhere((work) => work.conversationId === conversationId);
    if (runs.length > 0) throw new BotError(CODES.BUSY, `${bot.name} is still answering the previous message.`);
    if (tasks.length > 0) throw new BotError(CODES.BUSY, `${bot.name} is answering another bot right now.`);
    const attachments = this.uploads.claim(conversationId, attachmentIds);
    const runId = this.#runs.start(bot.id, conversationId, { text, attachments, trigger });
    return { runId, messageId: runId };
  }

  cancel(runId: string) {
    const hops = this.router.cancelRun(runId);
    const { runs, tasks } = this.#workWhere((work) => work.runId === runId);
    for (const { controller } of [...tasks, ...runs]) controller.abort(); // also peers that talk on after their answer
    this.#endSignIns((request) => request.runId === runId);
    return { runId, canceled: hops + runs.length > 0 };
  }

  activeRuns(): BotActiveRun[] {
    return [...this.#runs.inFlight.values()].map(({ runId, conversationId, botId, startedAt, trigger }) => {
      return { runId, conversationId, botId, startedAt, trigger };
    });
  }

  /** Tells a page that has just begun to listen what it would know, had it been there before. */
  showCurrent(): void {
    this.#turns.showGrowing();
    this.#runs.showQueued();
    for (const [botId, presence] of this.#shown) this.#pushPresence(botId, presence);
  }

  runEnding(runId: string): Promise<BotRunEnding> {
    return this.#runs.runEnding(runId);
  }

  /** A running turn ends with its CLI: what the bot may do is fixed into that. */
  updateBot(botId: string, patch: BotUpdateInput): Bot {
    const bot = this.#options.state.bots.updateBot(botId, patch);
    void this.#options.runtime.release(botId);
    const isAnswered = ({ kind, botId: asking }: WebLoginRequest) => kind === 'approval' && asking === botId;
    if (botWebAccountsAuthorised(bot))
      this.#endSignIns(isAnswered, { status: 'confirmed', resolvedBy: 'user', isUnread: true });
    return bot;
  }

  deleteBot(botId: string) {
    const { state, seams } = this.#options;
    return this.#remove({ botId }, () => {
      const schedules = state.bots.listBotSchedules(botId);
      const deleted = state.bots.deleteBot(botId);
      // Else the person reads on the account that a bot without a name may use it.
      for (const { id } of state.web.listWebAccounts()) state.web.revokeWebAccountGrant(botId, id);
      seams.afterBotDeleted?.(schedules);
      return deleted;
    });
  }

  /** `remove` clears or deletes its records. */
  emptyConversation<T>(conversationId: string, remove: () => T): Promise<T> {
    const botId = this.#options.state.bots.getBotConversation(conversationId)?.botId;
    return botId === undefined ? Promise.try(remove) : this.#remove({ botId, conversationId }, remove);
  }

  /** Ends when the half answers are stored, and the CLIs are gone. Nobody has stopped what they asked of others. */
  async shutdown(): Promise<void> {
    this.#isClosed = true;
    failInterrupted(this.#options.state.bots);
    const sealed = this.#stopWork(() => true);
    this.router.dispose();
    await Promise.all([sealed, this.#options.runtime.shutdown()]);
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new BotError(CODES.UNAVAILABLE, 'The bot runtime is shutting down.');
  }

  #workWhere(fits: (work: Pick<BotTurnContext, 'botId' | 'conversationId' | 'runId'>) => boolean) {
    return {
      runs: [...this.#runs.inFlight.values()].filter(fits),
      tasks: [...this.#tasks.inFlight.values()].filter(({ context }) => fits(context)),
    };
  }

  /** Cancels the runs, hops and tasks of these conversations. null when none is left to wait for. */
  #stopWork(holds: (conversationId: string | null) => boolean): Promise<unknown> | null {
    const records = this.#options.state.bots;
    const { runs, tasks } = this.#workWhere(({ conversationId }) => holds(conversationId));
    for (const { runId } of runs) this.cancel(runId);
    for (const { id, conversationId, calleeConversationId } of records.listBotDelegations().filter(isOpen)) {
      const isOurs = holds(conversationId) || holds(calleeConversationId);
      if (isOurs && isOpen(records.getBotDelegation(id)!)) this.router.cancelDelegation(id); // it may go with its parent
    }
    for (const { controller } of tasks) controller.abort();
    const seals = [...runs.map(({ ending }) => ending), ...tasks.flatMap(({ turns }) => [...turns])];
    return seals.length > 0 ? Promise.all(seals) : null;
  }

  /** Nothing may write into a thread after its records have gone, and no CLI may remember it. */
  async #remove<T>(scope: { botId: string; conversationId?: string }, removeRecords: () => T): Promise<T> {
    const { state, runtime, files } = this.#options;
    const { botId, conversationId } = scope;
    const threads = () =>
      conversationId ? [conversationId] : state.bots.listBotConversations(botId).map(({ id }) => id);
    const stop = () => this.#stopWork((id) => id !== null && threads().includes(id));
    for (let sealed = stop(); sealed; sealed = stop()) await sealed;
    const emptied = threads();
    this.#endSignIns((request) => emptied.includes(request.conversationId));
    const result = removeRecords();
    state.web.removeWebLoginRequests(emptied);
    for (const id of emptied) this.uploads.forget(id);
    void runtime.release(botId, conversationId);
    await files.purge({ kind: 'bot', ...scope });
    return result;
  }

  /** What nobody needs any more must not ask for the person. At the end of the app they stay: the next start sees to them. */
  #endSignIns(
    isOver: (request: WebLoginRequest) => boolean,
    how: Parameters<AppState['web']['updateWebLoginRequest']>[1] = { status: 'canceled', resolvedBy: 'system' },
  ): void {
    const { web } = this.#options.state;
    if (this.#isClosed) return;
    for (const request of web.listWebLoginRequests()) {
      if (!isWebLoginTerminal(request.status) && isOver(request)) web.updateWebLoginRequest(request.id, how);
    }
  }

  #sealed(context: BotTurnContext, { status, usage, retryAfterSec }: BotTurnResult): void {
    if (status === 'error' && retryAfterSec === null) this.#lastTurnFailed.add(context.botId);
    else this.#lastTurnFailed.delete(context.botId);
    if (!usage) return;
    const run = this.#runs.inFlight.get(context.runId);
    if (run) run.usage = addBotUsage(run.usage, usage);
    this.router.noteSpend(context, usage);
  }

  #workChanged({ botId, runId }: Pick<BotTurnContext, 'botId' | 'runId'>): void {
    const { runs, tasks } = this.#workWhere((work) => work.runId === runId);
    if (runs.length + tasks.length === 0) {
      this.#options.state.web.clearWebAnswerCards(runId);
      this.router.closeRun(runId); // a retry opens it again
    }
    this.#showPresence(botId);
  }

  #showPresence(botId: string): void {
    const records = this.#options.state.bots;
    const { runs, tasks } = this.#workWhere((work) => work.botId === botId);
    const now = presenceOf({
      awaitsApproval: records
        .listBotDelegations()
        .some(({ status, fromBotId }) => status === 'awaiting_approval' && fromBotId === botId),
      waitsForPeer: this.#turns.waitsForPeer(botId),
      servingBotId: tasks[0]?.fromBotId ?? null,
      hasRun: runs.length > 0,
      lastTurnFailed: this.#lastTurnFailed.has(botId),
    });
    const shown = this.#shown.get(botId) ?? IDLE;
    if (now.presence === shown.presence && now.servingBotId === shown.servingBotId) return;
    this.#shown.set(botId, now);
    this.#pushPresence(botId, now);
  }

  #pushPresence(botId: string, presence: Presence): void {
    this.#options.state.bots.pushBotEvent({ type: 'bot.presence', botId, ...presence, at: Date.now() });
  }
}
