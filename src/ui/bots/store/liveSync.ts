import type { BotEvent } from '@halvek/shared/domain/bot/event';
import { applyEvent, hydrateActiveRuns } from './events.ts';
import { refreshThreadTail } from './threads.ts';

type Delta = Extract<BotEvent, { type: 'message.delta' }>;

const BEAT_MS = 50;
/** How many times its own duration a slow drawing rests before the next. */
const REST = 4;
/** One stall of the machine must not make the text stand for seconds. */
const MAX_REST_MS = 500;

/** Joins the pieces of answers, and hands them on in beats. Any other event has what came before it applied first. */
const coalesceDeltas = (apply: (event: BotEvent) => void): ((event: BotEvent) => void) => {
  const waiting = new Map<string, Delta>();
  let isResting = false;
  const flush = () => {
    for (const delta of waiting.values()) apply(delta);
    waiting.clear();
  };
  const beat = () => {
    isResting = waiting.size > 0;
    if (!isResting) return;
    const start = performance.now();
    flush();
    // React has drawn by the next task.
    setTimeout(() => setTimeout(beat, Math.min(MAX_REST_MS, Math.max(BEAT_MS, REST * (performance.now() - start)))));
  };
  return (event) => {
    if (event.type !== 'message.delta') {
      flush();
      return apply(event);
    }
    const before = waiting.get(event.messageId);
    waiting.set(event.messageId, before ? { ...before, text: before.text + event.text } : event);
    if (!isResting) beat();
  };
};

let holders = 0;
let unsubscribe: (() => void) | undefined;

/** Keeps the bots' live events flowing into their store, also while another screen shows; returns what ends it. */
export const acquireBotsLiveSync = (): (() => void) => {
  holders += 1;
  unsubscribe ??= evu.bots.onEvent(
    coalesceDeltas((event) => {
      applyEvent(event);
      if (event.type === 'run.finished') void refreshThreadTail(event.conversationId);
    }),
  );
  evu.bots.activeRuns().then(
    ({ runs }) => hydrateActiveRuns(runs),
    () => {}, // their next events tell of them
  );
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    if (--holders > 0) return;
    unsubscribe?.();
    unsubscribe = undefined;
  };
};
