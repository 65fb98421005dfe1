import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { BotUsage } from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES as CODES } from '@halvek/shared/domain/bot/guards';
import { resolveBotModel } from '@halvek/shared/domain/bot/model';
import { own } from '@halvek/shared/values';
import { InactivityClock } from '../../cli/headless/inactivityClock.ts';
import type { BotTurnContext } from '../contract.ts';
import type { BotFailure } from '../failure.ts';
import { turnKey } from '../images/dropBox.ts';
import type { BotRuntimePort, BotTurnEvents, BotTurnOutcome, BotTurnRequest } from '../runtime/port.ts';
import { addBotUsage, labelled } from '../runtime/usage.ts';
import { offlineProtocol, type ScriptWiring } from './protocol.ts';
import { type BotScript, loadFakeBotScript, type ScriptedTurn, scriptPaceMs } from './script.ts';

const failed = (error: BotFailure): BotTurnOutcome => ({ status: 'error', error });
const sleepUnlessAborted = (ms: number, signal: AbortSignal) =>
  sleep(Math.max(0, ms), undefined, { signal }).catch(() => {});

/** Plays bots from a script: for demonstrations without a CLI. Only the model is replaced, and nothing queues. */
export class FakeBotRuntime implements BotRuntimePort {
  readonly #script: BotScript;
  readonly #paceMs: number;
  readonly #wiring: ScriptWiring;
  readonly #act: ReturnType<typeof offlineProtocol>;
  readonly #played = new Set<ScriptedTurn>();
  readonly #clocks = new Map<string, InactivityClock>();

  constructor(script: BotScript, paceMs: number, wiring: ScriptWiring) {
    this.#script = script;
    this.#paceMs = paceMs;
    this.#wiring = wiring;
    this.#act = offlineProtocol(wiring);
  }

  async runTurn(request: BotTurnRequest, events: BotTurnEvents): Promise<BotTurnOutcome> {
    const turn = this.#pick(request);
    const noTurn = `No scripted turn for bot "${request.bot.name}".`;
    if (!turn) return failed({ code: CODES.RUNTIME_UNAVAILABLE, message: noTurn });

    const { ttlMs } = this.#wiring.state.bots.botGuards();
    const silence = new AbortController();
    const clock = new InactivityClock(ttlMs, () => silence.abort());
    const key = turnKey(request.context);
    this.#clocks.set(key, clock);
    try {
      const signal = AbortSignal.any([request.signal, silence.signal]);
      const outcome = await this.#play(turn, { ...request, signal }, events, clock);
      const message = `The bot went silent: no activity for ${ttlMs} ms.`;
      return silence.signal.aborted ? failed({ code: CODES.TIMEOUT, message }) : outcome;
    } finally {
      clock.stop();
      this.#clocks.delete(key);
    }
  }

  queuePositionFor(): null {
    return null;
  }

  conversationOf(): null {
    return null;
  }

  parkTurn(context: BotTurnContext): () => Promise<void> {
    const clock = this.#clocks.get(turnKey(context));
    clock?.pause();
    return async () => clock?.resume();
  }

  async release(): Promise<void> {}

  async shutdown(): Promise<void> {}

  #pick({ bot, text }: BotTurnRequest): ScriptedTurn | undefined {
    const { bots, fallback } = this.#script;
    const byName = Object.entries(bots).find(([key]) => key.toLowerCase() === bot.name.toLowerCase())?.[1];
    const turn = (own(bots, bot.id) ?? byName)?.find(
      (next) => (next.repeat || !this.#played.has(next)) && new RegExp(next.when ?? '', 'i').test(text),
    );
    if (turn) this.#played.add(turn);
    return turn ?? fallback;
  }

  async #play(turn: ScriptedTurn, request: BotTurnRequest, events: BotTurnEvents, clock: InactivityClock) {
    const { signal } = request;
    let text = '';
    let toolSpokeLast = false;
    let usage: BotUsage | null = null;
    /** What a peer or tool has said stands in a paragraph of its own. */
    const say = (chunk: string, isTool: boolean) => {
      const isApart = (isTool || toolSpokeLast) && text && !/\n\s*$/.test(text) && !/^\s/.test(chunk);
      const delta = isApart ? `\n\n${chunk}` : chunk;
      text += delta;
      toolSpokeLast = isTool;
      events.onDelta(delta);
    };

    await sleep(0); // the caller of a peer sees its request accepted first
    events.onTurnStart(resolveBotModel(request.bot.model));
    for (const step of turn.steps) {
      if (this.#paceMs > 0) await sleepUnlessAborted(this.#paceMs, signal);
      if (signal.aborted) break;
      if (step.kind !== 'wait' && step.kind !== 'hang') clock.touch();
      switch (step.kind) {
        case 'delta':
          say(step.text, false);
          break;
        case 'tool':
          events.onToolUse(step.name, step.summary);
          break;
        case 'usage': {
          const { kind: _, ...used } = step;
          events.onUsage((usage = addBotUsage(usage, labelled({ ...used, cacheRead: 0, cacheWrite: 0 }))));
          break;
        }
        case 'wait':
          await sleepUnlessAborted(step.ms, signal);
          break;
        case 'hang':
          await once(signal, 'abort');
          break;
        case 'error':
          return failed(step);
        case 'exit': {
          const message = `The bot session exited unexpectedly (code ${step.code}).`;
          return failed({ code: CODES.RUNTIME_UNAVAILABLE, message });
        }
        default: {
          const said = await this.#act(step, request, events);
          if (said && !signal.aborted) say(said, true);
        }
      }
    }
    return signal.aborted ? ({ status: 'canceled' } as const) : ({ status: 'complete', text: turn.text } as const);
  }
}

export const loadScriptedRuntime = async (path: string, env: NodeJS.ProcessEnv, wiring: ScriptWiring) =>
  new FakeBotRuntime(await loadFakeBotScript(path), scriptPaceMs(env), wiring);
