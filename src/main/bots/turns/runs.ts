import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BotMessageAttachment, BotUsage } from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import type { BotActiveRun } from '@halvek/shared/domain/bot/schedule';
import type { ImageStore } from '../../cli/images/store.ts';
import { BotError } from '../../state/core/errors.ts';
import type { AppState } from '../../state/index.ts';
import { locateAttachments } from '../attachments/prepare.ts';
import type { BotRunEnding, BotSeams, BotTurnContext, RunTrigger, TurnHook } from '../contract.ts';
import type { BotRouter } from '../delegation/router.ts';
import type { BotTurnOutcome } from '../runtime/port.ts';
import { missingFor } from '../schedules/missing.ts';
import { withAdvice } from './compose.ts';
import { forgetSteps, tellBrokenOff } from './steps.ts';
import { say } from './texts.ts';
import type { BotTurnResult, Turns } from './turns.ts';

const AUTO_RETRY_MAX_SEC = 120;
/** Before a message that comes once more: it would pass for a new wish. */
const GO_ON =
  '[The model service was busy, and cut you off while you worked on the message below. What your tools did is done: never do it again. Go on from there.]';
/** A quick run ends before the scheduler has asked how. */
const RECENT_ENDINGS = 64;

/** What one message of the person, or of a schedule, has set going. */
export interface BotRun extends BotActiveRun {
  controller: AbortController;
  /** It has not begun, as the bot still answers others. */
  isQueued: boolean;
  /** The usage of the run, with all peers that have ended a turn for it. */
  usage: BotUsage | null;
  ending: Promise<BotRunEnding>;
}

type Activity = Pick<Extract<BotEvent, { type: 'run.activity' }>, 'isQueued' | 'retryAfterSec' | 'tool'>;

interface RunsOptions {
  state: Pick<AppState, 'bots' | 'ovix' | 'web'>;
  turns: Turns;
  router: BotRouter;
  files: ImageStore;
  seams: BotSeams;
  /** A run has started or ended. */
  onChange: (run: BotRun) => void;
}

interface Question {
  text: string;
  attachments: BotMessageAttachment[];
  trigger: RunTrigger;
}

/** Only when the provider has said how long to wait, and that is not long. */
const autoRetrySec = ({ error }: BotTurnOutcome): number | null => {
  const seconds = error?.code === CODES.RATE_LIMITED ? error.retryAfterSec : null;
  return typeof seconds === 'number' && seconds <= AUTO_RETRY_MAX_SEC ? Math.max(0, Math.round(seconds)) : null;
};

/** The turns that answer the person. */
export class Runs {
  readonly inFlight = new Map<string, BotRun>();
  readonly #options: RunsOptions;
  readonly #recentEndings = new Map<string, BotRunEnding>();

  constructor(options: RunsOptions) {
    this.#options = options;
  }

  /** Fails, and has started nothing, when the message cannot be stored. */
  start(botId: string, conversationId: string, question: Question): string {
    const { state, turns, router, onChange } = this.#options;
    const { text, attachments, trigger } = question;
    const runId = randomUUID();
    const context = { botId, conversationId, runId, delegationId: null, chain: [botId], depth: 0 };
    const isRound = trigger !== 'chat' || undefined;
    const sent = { text, ...(attachments.length > 0 && { attachments }), isRound, steps: [] };
    turns.post(context, { id: runId, role: 'user', ...sent });

    const { promise: ending, resolve: end } = Promise.withResolvers<BotRunEnding>();
    const at = Date.now();
    const controller = new AbortController();
    const run: BotRun = {
      runId,
      conversationId,
      botId,
      startedAt: at,
      trigger,
      controller,
      isQueued: false,
      usage: null,
      ending,
    };
    this.inFlight.set(runId, run);
    router.openRun(runId);
    state.bots.pushBotEvent({ type: 'run.started', conversationId, botId, runId, at });
    onChange(run);
    void this.#answer(run, context, question).then((how) => {
      this.#finish(run, context, how);
      end(how);
    });
    return runId;
  }

  /** For a page that has just begun to listen, too. */
  showQueued(): void {
    for (const run of this.inFlight.values()) if (run.isQueued) this.#showActivity(run, { tool: '', isQueued: true });
  }

  #showActivity(
    { conversationId, runId, botId }: Pick<BotRun, 'botId' | 'conversationId' | 'runId'>,
    activity: Activity,
  ) {
    this.#options.state.bots.pushBotEvent({
      type: 'run.activity',
      conversationId,
      runId,
      botId,
      ...activity,
      at: Date.now(),
    });
  }

  async runEnding(runId: string): Promise<BotRunEnding> {
    const ending = await (this.inFlight.get(runId)?.ending ?? this.#recentEndings.get(runId));
    this.#recentEndings.delete(runId);
    const errorMessage = `run ${runId} is not running`;
    return ending ?? { status: 'error', errorCode: CODES.NOT_FOUND, errorMessage, toolUses: 0 };
  }

  async #answer(run: BotRun, context: BotTurnContext, question: Question): Promise<BotRunEnding> {
    const { signal } = run.controller;
    const { state, turns, files, seams } = this.#options;
    const { botId, conversationId, runId } = context;
    const { trigger } = question;
    let hooks: readonly TurnHook[] = [];
    let toolUses = 0;

    const message = async () => {
      hooks = (await seams.turnHooks?.(conversationId)) ?? [];
      const blocks = hooks.flatMap((hook) => hook.beginTurn({ runId, conversationId, trigger }) || []);
      const bot = state.bots.requireBot(botId);
      const text = await withAdvice({ bot, text: question.text, signal }, state.ovix, seams);
      const attachments = await locateAttachments(files, context, question.attachments);
      return { text: [text, ...blocks].join('\n\n'), attachments };
    };
    const showActivity = (activity: Activity) => this.#showActivity(run, activity);
    const onQueue = () => {
      run.isQueued = true;
      this.showQueued();
    };
    const onTurnStart = () => {
      if (run.isQueued) showActivity({ tool: '' });
      run.isQueued = false;
    };
    const onToolUse = (name: string) => {
      if (name !== 'ToolSearch') toolUses += 1; // it only looks for others
      const tool = name.replace(/[^\w.:-]/g, '').slice(0, 64);
      if (tool) showActivity({ tool });
    };
    const onRetry = (retryAfterSec: number | null) => showActivity({ tool: '', retryAfterSec });
    const fresh = trigger !== 'chat';
    /** A second try that knows nothing of the first would do again what that has done, such as send a message. */
    const mayRepeat = () => !signal.aborted && !(fresh && toolUses > 0);
    const goingOn = {
      message: async () => {
        const { text, attachments } = await message();
        return { text: `${GO_ON}\n\n${text}`, attachments };
      },
      /** Asked for by a CLI that does not know the thread, such as Gemini CLI, or one that had to start again. */
      matter: () => {
        throw new BotError(CODES.RATE_LIMITED, say('forgotten'));
      },
    };
    const turn = {
      context,
      signal,
      message,
      fresh,
      matter: () => tellBrokenOff(state.bots, context, fresh),
      listener: { onQueue, onTurnStart, onToolUse, onRetry },
    };

    let result: BotTurnOutcome & Partial<BotTurnResult> = await turns.run({
      ...turn,
      retryAfter: (outcome) => (mayRepeat() ? autoRetrySec(outcome) : null),
    });
    if (typeof result.retryAfterSec === 'number') {
      const mayRetry = await sleep(result.retryAfterSec * 1000, true, { signal, ref: false }).catch(() => false);
      result = mayRetry ? await turns.run(toolUses > 0 ? { ...turn, ...goingOn } : turn) : { status: 'canceled' };
    }
    const { status, error, text = '' } = result;
    for (const hook of hooks) {
      try {
        hook.endTurn(runId, { status: status === 'complete' ? 'ok' : 'failed', text });
      } catch (failure) {
        console.error(`[bots] the end of run ${runId} was not noted:`, failure); // the thread must not stay busy
      }
    }
    if (status === 'complete' && !missingFor(state, runId)) forgetSteps(state.bots, context);
    return { status, errorCode: error?.code ?? null, errorMessage: error?.message ?? null, toolUses };
  }

  #finish(run: BotRun, context: BotTurnContext, ending: BotRunEnding): void {
    const { state, turns, router, onChange } = this.#options;
    const { runId, conversationId, botId, usage } = run;
    const { status } = ending;
    if (status !== 'complete') router.dropRun(runId);
    this.inFlight.delete(runId);
    this.#recentEndings.set(runId, ending);
    if (this.#recentEndings.size > RECENT_ENDINGS) this.#recentEndings.delete(this.#recentEndings.keys().next().value!);
    const delegationIds = turns.delegationIdsOf(context);
    const at = Date.now();
    state.bots.pushBotEvent({ type: 'run.finished', conversationId, botId, runId, status, usage, delegationIds, at });
    onChange(run);
  }
}
