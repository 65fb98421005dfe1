/** What the bots offer to the capabilities built on them, and what they take from those. */
import type { McpServerSpec } from '@halvek/adapters/mcp';
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotActiveRun, BotSchedule } from '@halvek/shared/domain/bot/schedule';

/** Under whose name a bot's tool call acts. It comes from the bot's turn, never from the call's arguments. */
export interface BotTurnContext {
  botId: string;
  conversationId: string;
  /** The message of the person that started the whole tree. */
  runId: string;
  /** The request of a peer that the turn answers; null when it answers the person. */
  delegationId: string | null;
  /** From the bot that the person talks to down to this one. */
  chain: readonly string[];
  depth: number;
}

export interface LiveTurn extends BotTurnContext {
  /** Fires when the turn is stopped. */
  signal: AbortSignal;
}

/** What a bot has to hear at the start of a turn, beside the message. */
export interface TurnNews {
  text: string;
  /** Called once the turn has answered. */
  heard?: () => void;
}

/** null: the bot is not answering anybody, as a stale or forged relay would find. */
export type FindLiveTurn = (botId: string) => LiveTurn | null;

export type RunTrigger = BotActiveRun['trigger'];

export interface BotSendInput {
  conversationId: string;
  text: string;
  attachmentIds?: readonly string[];
  /** All but "chat", the default, run without the thread's history, in a CLI started for that turn alone. */
  trigger?: RunTrigger;
}

export interface BotRunEnding {
  status: 'complete' | 'canceled' | 'error';
  /** This and the message are set only for "error". */
  errorCode: string | null;
  errorMessage: string | null;
  toolUses: number;
}

export interface BotRuns {
  liveTurn: FindLiveTurn;
  /** The conversation that the bot's CLI was started for; null when it has none. */
  conversationOf(botId: string): string | null;
  /** Ends when the run has started. Refuses with "bots/busy" while the conversation is being answered. */
  send(input: BotSendInput): Promise<{ runId: string; messageId: string }>;
  /** Never fails. A run that has ended already tells it once. */
  runEnding(runId: string): Promise<BotRunEnding>;
  /** Stops the run with all that its bot has asked of others. */
  cancel(runId: string): { runId: string; canceled: boolean };
  activeRuns(): BotActiveRun[];
}

/** Takes part in the turns that answer the person or a schedule. Neither call may fail. */
export interface TurnHook {
  /** A block to append to the turn's text. Called again, under the same run, for the retry after a rate limit. */
  beginTurn(turn: { runId: string; conversationId: string; trigger: RunTrigger }): string | null;
  /** Once for a run, when its answer is stored. */
  endTurn(runId: string, end: { status: 'ok' | 'failed'; text: string }): void;
}

/** Each is asked when it is used, and nothing happens while it is absent. */
export interface BotSeams {
  /** In the order of their blocks. */
  turnHooks?: (conversationId: string) => readonly TurnHook[] | Promise<readonly TurnHook[]>;
  /** What other capabilities have to tell it. */
  news?: (turn: BotTurnContext) => readonly TurnNews[];
  /** The schedules that the state has removed with a bot. */
  afterBotDeleted?: (schedules: readonly BotSchedule[]) => void;
  /** Asked for every bot. */
  webServer?: (bot: Bot) => McpServerSpec | null;
  /** Asked for bots that may control the computer. */
  desktopServer?: (bot: Bot) => McpServerSpec | null;
  /** What a scripted bot says when a web tool refuses. */
  webRefusalLine?: (refusal: { tool: string; code: string }) => string | Promise<string>;
  /** Appended as it is to a message for a bot with skills. The signal fires when the turn waits no longer. */
  skillHint?: (bot: Bot, text: string, signal: AbortSignal) => Promise<string>;
  /** How long a turn waits for that hint; 1500 without it. */
  skillHintWaitMs?: () => number;
  /** The folder of an installed skill. */
  skillPath?: (skillId: string) => string | null | Promise<string | null>;
}
