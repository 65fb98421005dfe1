import { mainConversation } from '@halvek/shared/domain/bot/conversation';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import { cutText } from '@halvek/shared/values';
import type { Bots } from '../../state/bots/index.ts';
import type { DelegationAsks } from '../asks/delegation.ts';
import type { BotTurnContext } from '../contract.ts';
import type { BotRouter, BotTaskStarter } from '../delegation/router.ts';
import { NUDGE } from '../prompts/inbound.ts';
import type { BotRuntimePort } from '../runtime/port.ts';
import { say } from './texts.ts';
import { cutMessage, type BotTurnResult, type Turns } from './turns.ts';

/** A peer's request, for as long as a turn of it runs or is queued. */
export interface BotCalleeTask {
  context: BotTurnContext & { delegationId: string };
  fromBotId: string;
  controller: AbortController;
  /** Each turn ends when its answer is stored and its row is settled. */
  turns: Set<Promise<void>>;
}

interface TasksOptions {
  records: Bots;
  turns: Turns;
  runtime: BotRuntimePort;
  asks: DelegationAsks;
  router: () => BotRouter;
  /** Fails once the app is ending. */
  requireOpen: () => void;
  /** A task has started or ended. */
  onChange: (task: BotCalleeTask) => void;
}

/** The turns that answer other bots. They stand in the thread in which the person talks to the callee. */
export class CalleeTasks implements BotTaskStarter {
  readonly inFlight = new Map<string, BotCalleeTask>();
  readonly #options: TasksOptions;

  constructor(options: TasksOptions) {
    this.#options = options;
  }

  start(row: BotDelegation, prompt: string) {
    const task = this.#taskOf(row);
    this.#options.turns.post(task.context, { role: 'system', text: cutMessage(prompt) });
    const queuePosition = this.#options.runtime.queuePositionFor(row.toBotId);
    this.#queueTurn(task, prompt, true);
    return { calleeConversationId: task.context.conversationId, queuePosition };
  }

  deliverClarification(row: BotDelegation, prompt: string): void {
    this.#queueTurn(this.#taskOf(row), prompt, false);
  }

  abort(delegationId: string): void {
    this.inFlight.get(delegationId)?.controller.abort();
  }

  whileWaiting<T>(context: BotTurnContext, wait: Promise<T>): Promise<T> {
    return this.#options.turns.whileWaiting(context, wait);
  }

  #taskOf(row: BotDelegation): BotCalleeTask {
    this.#options.requireOpen();
    const { id: delegationId, toBotId: botId, rootMessageId: runId, fromBotId, chain, depth } = row;
    return (
      this.inFlight.get(delegationId) ?? {
        context: { botId, conversationId: this.#threadFor(row), runId, delegationId, chain, depth },
        fromBotId,
        controller: new AbortController(),
        turns: new Set(),
      }
    );
  }

  #threadFor({ toBotId, calleeConversationId }: BotDelegation): string {
    const { records } = this.#options;
    if (calleeConversationId !== null) return calleeConversationId; // deleting a thread removes its links
    const ofSchedules = new Set(
      records.listBotSchedules(toBotId).flatMap(({ conversationId }) => conversationId ?? []),
    );
    const main = mainConversation(records.listBotConversations(toBotId), toBotId, ofSchedules);
    return (main ?? records.createBotConversation(toBotId)).id;
  }

  #queueTurn(task: BotCalleeTask, prompt: string, isRequest: boolean): void {
    const { onChange } = this.#options;
    const id = task.context.delegationId;
    const turn = this.#answer(task, prompt, isRequest)
      .catch((error) => console.error(`[bots] could not settle ${id}:`, error)) // its clock will
      .finally(() => {
        task.turns.delete(turn);
        if (task.turns.size === 0) this.inFlight.delete(id);
        onChange(task);
      });
    task.turns.add(turn);
    this.inFlight.set(id, task);
    onChange(task);
  }

  /** `isRequest`: the task begins. The bot is reminded of it once, should it end without an answer. */
  async #answer(task: BotCalleeTask, prompt: string, isRequest: boolean): Promise<void> {
    const { records, turns, asks } = this.#options;
    const router = this.#options.router();
    const { context } = task;
    const { signal } = task.controller;
    const { conversationId, delegationId: id } = context;
    const touch = () => router.touch(id);
    const showLine = (line: string) => {
      touch();
      records.pushBotEvent({ type: 'delegation.progress', conversationId, delegationId: id, line, at: Date.now() });
    };
    const onToolUse = (name: string, summary: string) => {
      if (name === 'bot_task_progress') return touch(); // it brings a better line itself
      showLine(cutText(summary ? `${name} · ${summary}` : name, 200));
    };
    const onRetry = () => showLine(say('retrying'));
    const onTurnStart = (model: string) => router.noteStart(id, model);
    const listener = { onTurnStart, onToolUse, onRetry, onDelta: touch, onUsage: touch };
    const matter = () => (isRequest ? '' : router.taskSoFar(id));
    const result = await turns.run({ context, signal, message: prompt, matter, listener });

    // Without its answer the row is closed now, or the caller would wait out the silence. A later turn, such as the one
    // that brings the answer to a question, settles it in place of this one.
    const unanswered = () => {
      const row = records.getBotDelegation(id);
      return row?.status === 'working' && task.turns.size === 1 ? row : null;
    };
    const row = unanswered();
    if (!row) return;
    // Often the text is the answer, and the model only forgot the call.
    const verdict = result.status === 'complete' ? await asks.objectiveMet(row, result.text, signal) : null;
    if (!unanswered()) return;
    if (verdict === 'unmet' && isRequest) return this.#answer(task, NUDGE, false);
    router.finish(context, id, () =>
      verdict === null || verdict === 'unmet'
        ? { status: 'failed', ...this.#whyUnanswered(context.botId, result) }
        : { status: 'completed', result: { ...verdict, cards: [], sources: [], caveats: [], checkedAt: null } },
    );
  }

  #whyUnanswered(botId: string, { status, error }: BotTurnResult) {
    if (status === 'canceled') return { code: CODES.CANCELED, message: 'the task was canceled' };
    const name = this.#options.records.getBot(botId)?.name ?? 'that bot';
    return error ?? { code: CODES.RUNTIME_UNAVAILABLE, message: `${name} stopped without answering` };
  }
}
