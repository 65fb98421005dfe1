import { randomUUID } from 'node:crypto';
import type { BotAnswerCard } from '@halvek/shared/domain/bot/answerCard';
import { clampBotErrorMessage, MAX_BOT_MESSAGE } from '@halvek/shared/domain/bot/bot';
import { BotMessage, type BotUsage } from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import { cutText } from '@halvek/shared/values';
import type { z } from 'zod';
import type { Bots } from '../../state/bots/index.ts';
import type { BotTurnContext, LiveTurn, TurnNews } from '../contract.ts';
import { failureOf } from '../failure.ts';
import { type BotImageDropBox, turnKey } from '../images/dropBox.ts';
import type { BotRuntimePort, BotTurnEvents, BotTurnOutcome, BotTurnRequest } from '../runtime/port.ts';
import type { ThreadReader } from './recall.ts';

interface Turn {
  context: BotTurnContext;
  signal: AbortSignal;
  /** Answered without the thread's history, in a CLI of its own. */
  fresh?: boolean;
  /** A function, when making it takes time: the thread then shows at once that an answer is coming. */
  message: string | (() => Promise<Pick<BotTurnRequest, 'text' | 'attachments'>>);
  /** What the message belongs to, for a CLI that does not know it. */
  matter?: () => string;
  /** Hears what the thread hears. */
  listener: Partial<BotTurnEvents>;
  /** In how many seconds this failure will be tried again; null when it will not. */
  retryAfter?: (outcome: BotTurnOutcome) => number | null;
}

export type BotTurnResult = BotTurnOutcome & { text: string; usage: BotUsage | null; retryAfterSec: number | null };

interface TurnsOptions {
  records: Bots;
  runtime: BotRuntimePort;
  images: BotImageDropBox;
  recall: ThreadReader['recall'];
  newsFor: (context: BotTurnContext) => readonly TurnNews[];
  takeCards: (botId: string, runId: string) => BotAnswerCard[];
  /** Before the turn's result is handed on. */
  onSealed: (context: BotTurnContext, result: BotTurnResult) => void;
  onWaitChanged: (botId: string) => void;
}

export const cutMessage = (text: string): string =>
  text.length > MAX_BOT_MESSAGE ? `${cutText(text, MAX_BOT_MESSAGE - 1)}…` : text;

const newMessage = (
  { botId, conversationId, runId, delegationId }: BotTurnContext,
  fields: Pick<BotMessage, 'role' | 'text'> & Partial<z.input<typeof BotMessage>>,
): BotMessage =>
  BotMessage.parse({
    id: randomUUID(),
    botId,
    conversationId,
    runId,
    inboundDelegationId: delegationId,
    createdAt: Date.now(),
    ...fields,
  });

/** One question answered by one bot: streamed to its thread, and on every path stored once, at its end. */
export class Turns {
  readonly #options: TurnsOptions;
  /** The turns that have really started; `waits` counts the calls of one that wait for a peer. */
  readonly #live = new Set<{ turn: LiveTurn; waits: number }>();
  /** The answers that are being written, each as it is now. */
  readonly #growing = new Set<() => BotMessage>();

  constructor(options: TurnsOptions) {
    this.#options = options;
  }

  liveTurn(botId: string): LiveTurn | null {
    return [...this.#live].findLast(({ turn }) => turn.botId === botId)?.turn ?? null;
  }

  waitsForPeer(botId: string): boolean {
    return [...this.#live].some(({ turn, waits }) => turn.botId === botId && waits > 0);
  }

  async whileWaiting<T>(context: BotTurnContext, wait: Promise<T>): Promise<T> {
    const live = [...this.#live].find(({ turn }) => turnKey(turn) === turnKey(context));
    const count = (change: number) => {
      if (live) live.waits += change;
      this.#options.onWaitChanged(context.botId);
    };
    const resumeTurn = this.#options.runtime.parkTurn(context);
    count(1);
    try {
      return await wait;
    } finally {
      count(-1);
      await resumeTurn();
    }
  }

  /** Stores and shows the message that a turn will answer. */
  post(...message: Parameters<typeof newMessage>): void {
    this.#show(this.#options.records.appendBotMessage(newMessage(...message)));
  }

  /** For a page that has just begun to listen: only whole answers are stored. */
  showGrowing(): void {
    for (const soFar of this.#growing) this.#show(soFar());
  }

  /** Never rejects. */
  async run(turn: Turn): Promise<BotTurnResult> {
    const { records, runtime } = this.#options;
    const { context, signal, listener, fresh = false, matter = () => '' } = turn;
    const { conversationId } = context;
    const placeholder = newMessage(context, { role: 'bot', text: '', status: 'streaming' });
    const over = new AbortController();
    const live = { turn: { ...context, signal: AbortSignal.any([signal, over.signal]) }, waits: 0 };
    let streamed = '';
    let usage: BotUsage | null = null;
    const events: BotTurnEvents = {
      onQueue: () => listener.onQueue?.(),
      onTurnStart: (model) => {
        this.#live.add(live);
        listener.onTurnStart?.(model);
      },
      onDelta: (delta) => {
        listener.onDelta?.(delta);
        const text = cutText(delta, Math.max(0, MAX_BOT_MESSAGE + 1 - streamed.length)); // one more tells of the cut
        streamed += text;
        const messageId = placeholder.id;
        if (text) records.pushBotEvent({ type: 'message.delta', conversationId, messageId, text, at: Date.now() });
      },
      onToolUse: (name, summary) => listener.onToolUse?.(name, summary),
      onRetry: (afterSec) => listener.onRetry?.(afterSec),
      onUsage: (soFar) => {
        usage = soFar;
        listener.onUsage?.(soFar);
      },
    };

    const soFar = () => ({ ...placeholder, text: cutMessage(streamed) });
    this.#growing.add(soFar);
    this.#show(placeholder);
    let outcome: BotTurnOutcome;
    let news: readonly TurnNews[] = [];
    const recall = async (room: number) => {
      const about = matter();
      return (fresh ? '' : await this.#options.recall(context, room - about.length)) + about;
    };
    try {
      const message = typeof turn.message === 'string' ? { text: turn.message, attachments: [] } : await turn.message();
      const bot = records.requireBot(context.botId);
      news = this.#options.newsFor(context);
      const text = [message.text, ...news.map((one) => one.text)].join('\n\n');
      outcome = await runtime.runTurn({ ...message, text, bot, context, recall, fresh, signal }, events);
    } catch (error) {
      outcome = { status: 'error', error: failureOf(error) };
    }
    this.#live.delete(live);
    this.#growing.delete(soFar);
    over.abort();

    const text = cutMessage(outcome.text || streamed);
    const retryAfterSec = turn.retryAfter?.(outcome) ?? null;
    const wasChanged = outcome.status === 'canceled' && !signal.aborted; // nobody stopped it: the bot was saved
    const result = this.#seal(context, placeholder.id, { ...outcome, text, usage, retryAfterSec }, wasChanged);
    if (result.status === 'complete') for (const { heard } of news) heard?.();
    this.#options.onSealed(context, result);
    return result;
  }

  /** The hops that the thread shows for a run. From the ledger, so that the stored message alone rebuilds its trace. */
  delegationIdsOf({ runId, conversationId, delegationId }: BotTurnContext): string[] {
    const rows = this.#options.records.listBotDelegations({ rootMessageId: runId, conversationId });
    const ids = rows.toSorted((a, b) => a.hopNumber - b.hopNumber).map(({ id }) => id);
    return [...ids, ...(delegationId === null ? [] : [delegationId])].slice(0, 32);
  }

  #show(message: BotMessage): void {
    const { conversationId, createdAt: at } = message;
    this.#options.records.pushBotEvent({ type: 'message.appended', conversationId, message, at });
  }

  /** The events go out also when nothing can be stored, as on a full disk: the thread waits for them. */
  #seal(context: BotTurnContext, messageId: string, answered: BotTurnResult, wasChanged: boolean): BotTurnResult {
    const { records } = this.#options;
    const { conversationId, runId, botId } = context;
    const images = this.#options.images.take(turnKey(context));
    // A task's cards go to the bot that asked, and those of a failed turn wait for the next try.
    const isAnswer = context.delegationId === null && answered.status === 'complete';
    const cards = isAnswer ? this.#options.takeCards(botId, runId) : [];
    const fieldsOf = ({ status, usage, error, retryAfterSec }: BotTurnResult) => {
      const why = error && { errorMessage: clampBotErrorMessage(error.message || 'The bot could not answer.') };
      return {
        status,
        usage,
        errorCode: error?.code ?? (wasChanged ? CODES.CHANGED : null),
        ...why,
        retryAfterSec,
        images,
        cards,
      };
    };
    const store = (result: BotTurnResult) => {
      const message = { ...fieldsOf(result), text: result.text, delegationIds: this.delegationIdsOf(context) };
      try {
        records.appendBotMessage(newMessage(context, { ...message, id: messageId, role: 'bot' }));
        return null;
      } catch (error) {
        console.error(`[bots] turn ${runId} could not be stored:`, error);
        return failureOf(error);
      }
    };

    let result = answered;
    const unstored = store(answered);
    if (unstored) {
      const message = `The answer could not be stored: ${unstored.message}`;
      const error = { ...unstored, message };
      result = { status: 'error', error, text: answered.text || message, usage: null, retryAfterSec: null };
      store(result);
    }
    const at = Date.now();
    records.pushBotEvent({ type: 'message.updated', conversationId, messageId, ...fieldsOf(result), at });
    if (result.error) {
      const message = clampBotErrorMessage(result.error.message || 'The bot could not answer.');
      records.pushBotEvent({ type: 'error', conversationId, runId, botId, code: result.error.code, message, at });
    }
    return result;
  }
}
