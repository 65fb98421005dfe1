/** When a pane is told to save its work, because its context is nearly full. */
import type { PaneStatus } from '@halvek/shared/domain/pane';
import { roundHalfUp } from '@halvek/shared/values';

export interface CheckpointInput {
  enabled: boolean;
  isMaestro: boolean;
  status: PaneStatus;
  /** Asked last: it may read the screen. */
  awaitsAnswer: () => boolean;
  contextTokens: number;
  /** Tokens; null: no limit. */
  limit: number | null;
  /** The share of the limit from which on it is told. */
  nearLimitPct: number;
  alreadyNudged: boolean;
}

type CheckpointDecision =
  | { nudge: true; prompt: string; threshold: number; contextTokens: number }
  | {
      nudge: false;
      outcome:
        | 'disabled'
        | 'maestro_pane'
        | 'no_limit'
        | 'exhausted'
        | 'below_threshold' // the only one after which the pane may be told again
        | 'not_idle'
        | 'awaiting_answer'
        | 'already_nudged';
    };

export const nudgeThreshold = (limit: number, nearLimitPct: number): number =>
  // 120000 * 0.55 is 66000.00000000001
  Math.ceil(roundHalfUp(limit * nearLimitPct, 3));

export const decide = (input: CheckpointInput): CheckpointDecision => {
  const { contextTokens, limit } = input;
  const no = (outcome: (CheckpointDecision & { nudge: false })['outcome']) => ({ nudge: false, outcome }) as const;
  if (!input.enabled) return no('disabled');
  if (input.isMaestro) return no('maestro_pane');
  if (limit === null) return no('no_limit');
  if (contextTokens > limit) return no('exhausted');
  const threshold = nudgeThreshold(limit, input.nearLimitPct);
  if (contextTokens < threshold) return no('below_threshold');
  if (input.status !== 'idle') return no('not_idle');
  if (input.awaitsAnswer()) return no('awaiting_answer');
  if (input.alreadyNudged) return no('already_nudged');
  return { nudge: true, prompt: checkpointNudgePrompt(contextTokens, limit), threshold, contextTokens };
};

export const checkpointNudgePrompt = (contextTokens: number, limit: number): string =>
  `[EVU] Your context window is at ~${Math.round((contextTokens / limit) * 100)}% of the ${limit}-token pane limit. ` +
  'Checkpoint NOW, before your next step: update your card `docs` (board_card_update) with what you did and how you ' +
  'validated it, and write any evidence to your folder in .evu/evidence/. Past the limit this pane is closed without warning — only ' +
  'what is on disk survives.';
