import { addUsage, describeInput, NO_TOKENS, type StreamEvent, type Tokens, type TurnResult } from './events.ts';
import { InactivityClock } from './inactivityClock.ts';
import { rateLimitFrom } from './rateLimit.ts';

/** A conversation with a CLI. It takes one turn at a time. */
export interface Session {
  readonly isAlive: boolean;
  /** The clock of the running turn: pause it while the CLI rightly says nothing. */
  readonly clock: InactivityClock | undefined;
  /** Ends when the session's processes have, and its private folder is gone. */
  readonly closed: Promise<void>;
  /** Never rejects. */
  run(turn: TurnInput): Promise<TurnEnd>;
  /** A running turn ends as canceled. */
  stop(): void;
}

export interface TurnInput {
  /** `isFresh`: the CLI knows nothing of what was said before. */
  text: (isFresh: boolean) => string | Promise<string>;
  /** Content blocks, for a CLI that takes those. */
  blocks?: readonly object[];
  imagePaths?: readonly string[];
  signal: AbortSignal;
  /** How long the CLI may print nothing. */
  silenceMs: number;
  firstSilenceMs?: number;
  onDelta: (text: string) => void;
  onToolUse: (name: string, summary: string) => void;
  /** The provider is busy, and the CLI asks it again; null when it does not tell when. */
  onRetry?: (afterSec: number | null) => void;
  /** All that the turn has used so far. */
  onSpent: (spent: Spent) => void;
}

export interface Spent {
  tokens: Tokens;
  /** When the CLI itself tells them. */
  costUsd?: number | undefined;
  credits?: number | undefined;
}

export interface TurnFailure {
  kind: 'rateLimited' | 'silent' | 'failed';
  message: string;
  retryAfterSec?: number | null;
}

export type TurnEnd = { status: 'complete' | 'canceled' } | { status: 'error'; failure: TurnFailure };

export const CANCELED: TurnEnd = { status: 'canceled' };
export const failed = (message: string): TurnEnd => ({ status: 'error', failure: { kind: 'failed', message } });
export const NOT_RUNNING = failed('The bot session is not running.');

/** `evidence` is read for a rate limit. */
const failedOrLimited = (message: string, evidence: string): TurnEnd => {
  const { limited, retryAfterSec } = rateLimitFrom(evidence);
  return limited ? { status: 'error', failure: { kind: 'rateLimited', message, retryAfterSec } } : failed(message);
};

/** The CLI does not know an argument. */
export const USAGE_ERROR = /\busage:|unexpected argument|(?:unrecognized|unknown) (?:option|argument)/i;

const formatWindow = (ms: number) => {
  if (ms >= 60_000 && ms % 60_000 === 0) return `${ms / 60_000} min`;
  return ms >= 1000 ? `${Math.round(ms / 1000)}s` : `${ms} ms`;
};

const KEPT_NOISE_LINES = 3;

/** A turn from its start to its one end. */
export class OpenTurn {
  readonly ended: Promise<TurnEnd>;
  readonly clock: InactivityClock;
  isOpen = true;
  readonly #input: TurnInput;
  readonly #resolve: (end: TurnEnd) => void;
  readonly #cancel: () => void;
  #spent: Spent = { tokens: NO_TOKENS };
  #noise: string[] = [];
  /** The last two characters of the answer. */
  #tail = '';
  #toolSinceText = false;

  /** `onCutOff`: the turn has ended without its CLI, which must now be stopped. */
  constructor(input: TurnInput, onCutOff: (why: 'canceled' | 'silent') => void) {
    const { promise, resolve } = Promise.withResolvers<TurnEnd>();
    this.ended = promise;
    this.#resolve = resolve;
    this.#input = input;
    this.#cancel = () => {
      this.settle(CANCELED);
      onCutOff('canceled');
    };
    const expire = () => {
      const message = `The bot went silent: no activity for ${formatWindow(input.silenceMs)}.`;
      this.settle({ status: 'error', failure: { kind: 'silent', message } });
      onCutOff('silent');
    };
    this.clock = new InactivityClock(input.silenceMs, expire, input.firstSilenceMs);
    input.signal.addEventListener('abort', this.#cancel);
  }

  /** It has said or done something. */
  get hasBegun(): boolean {
    return this.hasSpoken || this.#toolSinceText;
  }

  get hasSpoken(): boolean {
    return this.#tail !== '';
  }

  /** The CLI's last complaints. */
  get detail(): string {
    return this.#noise.join(' ').trim();
  }

  forgetNoise(): void {
    this.#noise = [];
  }

  /** It is called from a process's output, where nobody would catch a failure. */
  take(event: StreamEvent): void {
    if (!this.isOpen) return;
    try {
      if (event.kind === 'noise') this.#complain(event.text);
      else if (event.kind === 'retry') this.#input.onRetry?.(event.afterSec);
      else if (event.kind === 'delta') this.#say(event.text);
      else if (event.kind === 'usage') this.#spend({ tokens: addUsage(this.#spent.tokens, event.tokens) });
      else if (event.kind === 'result') this.#conclude(event);
      else {
        this.#toolSinceText = true;
        this.#input.onToolUse(event.name, describeInput(event.input));
      }
    } catch (error) {
      console.error('[headless] the stream handler failed:', error);
    }
  }

  /** The process has ended before the turn. `what` is a sentence without its end. */
  exited(what: string): void {
    const { detail } = this;
    const advice = USAGE_ERROR.test(detail) ? ' This version of the CLI is too old for the app: update it.' : '';
    this.settle(failedOrLimited(detail ? `${what}: ${detail.replace(/\.$/, '')}.${advice}` : `${what}.`, detail));
  }

  settle(end: TurnEnd): void {
    this.isOpen = false;
    this.clock.stop();
    this.#input.signal.removeEventListener('abort', this.#cancel);
    this.#resolve(end);
  }

  #complain(text: string): void {
    this.#noise = [...this.#noise, text].slice(-KEPT_NOISE_LINES);
    const { limited, retryAfterSec } = rateLimitFrom(text); // Gemini CLI tells of its waits in this way
    if (limited) this.#input.onRetry?.(retryAfterSec);
  }

  /** What follows a tool call begins a paragraph. */
  #say(text: string): void {
    const isApart = this.#toolSinceText && this.hasSpoken && this.#tail !== '\n\n' && !/^\s/.test(text);
    this.#toolSinceText = false;
    this.#tail = (this.#tail + text).slice(-2);
    this.#input.onDelta(isApart ? `\n\n${text}` : text);
  }

  #spend(more: Partial<Spent>): void {
    this.#spent = { ...this.#spent, ...more };
    this.#input.onSpent(this.#spent);
  }

  /** A failure is one, whatever text came before it. */
  #conclude({ failure, text, costUsd, credits }: TurnResult): void {
    this.settle(failure === null ? { status: 'complete' } : failedOrLimited(failure, `${failure} ${this.detail}`));
    if (costUsd || credits) this.#spend({ costUsd, credits });
    if (failure === null && text && !this.hasSpoken) this.#say(text);
  }
}
