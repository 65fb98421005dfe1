import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotUsage } from '@halvek/shared/domain/bot/conversation';
import type { TurnAttachment } from '../attachments/prepare.ts';
import type { BotTurnContext } from '../contract.ts';
import type { BotFailure } from '../failure.ts';

export interface BotTurnRequest {
  bot: Bot;
  context: BotTurnContext;
  text: string;
  /** What a CLI that does not know the conversation is told before the text, in about so many characters. */
  recall: (room: number) => Promise<string>;
  /** In a CLI started for this turn alone. */
  fresh: boolean;
  attachments: readonly TurnAttachment[];
  signal: AbortSignal;
}

export interface BotTurnEvents {
  /** The turn must wait for others. */
  onQueue(): void;
  /** The turn waits no longer. */
  onTurnStart(model: string): void;
  onDelta(text: string): void;
  onToolUse(name: string, summary: string): void;
  /** The provider is busy, and the CLI asks it again; null when it does not tell when. */
  onRetry(afterSec: number | null): void;
  /** All that the turn has used so far. */
  onUsage(usage: BotUsage): void;
}

export type BotTurnOutcome = {
  /** Stands in place of what was streamed. */
  text?: string | undefined;
} & ({ status: 'complete' | 'canceled'; error?: undefined } | { status: 'error'; error: BotFailure });

/** Makes bots answer: on the agent CLIs, or from a script. */
export interface BotRuntimePort {
  /** No event comes before it has returned. A rejection counts as the outcome "error". */
  runTurn(request: BotTurnRequest, events: BotTurnEvents): Promise<BotTurnOutcome>;
  /** How many turns must end before one of this bot could run; null for none. */
  queuePositionFor(botId: string): number | null;
  /** The conversation that the bot's CLI was started for; null when it has none. */
  conversationOf(botId: string): string | null;
  /** The turn waits for a peer: its silence does not count, and it needs no seat. Gives the way to resume it. */
  parkTurn(context: BotTurnContext): () => Promise<void>;
  /** Stops the bot's CLI, or only one that knows this conversation. Ends when nothing of it is left. */
  release(botId: string, conversationId?: string): Promise<void>;
  shutdown(): Promise<void>;
}
