import { confidenceOf } from '../../browser/pilot/frame.ts';
import { ovixChoice, type OvixDecision, ovixNoul } from '../../ovix/port.ts';
import type { Scene } from '../bots/scene.ts';
import type { SceneSafety } from './safety.ts';

type Plan =
  | { kind: 'activate' | 'click'; index: number; reason: 'accepted' }
  | { kind: 'report' | 'fallback'; index?: undefined; reason: string; note?: string };

const fallback = (reason: string, note?: string): Plan => ({ kind: 'fallback', reason, note });

/** What a decision asks for. Only a target that was offered is ever planned, whatever the answer names. */
export const planDesktopStep = (decision: OvixDecision | null, scene: Scene, safety: SceneSafety) => {
  const action = ovixChoice(decision, 'action_kind');
  const which = action === 'click' ? 'which_element' : action === 'activate_window' ? 'which_window' : null;
  const plan = ((): Plan => {
    if (!decision) return fallback('no_decision');
    if (ovixNoul(decision, 'goal_reached') !== null) {
      const note = 'Ovix judges the goal is already met on screen — check it and answer.';
      return { kind: 'report', reason: 'goal_reached', note };
    }
    if (ovixNoul(decision, 'is_blocked') !== null) {
      return fallback(
        'blocked',
        'Ovix judges the active window is a blocking dialog (error, permission, login) — decide from the screen below, and ask the user when it needs them.',
      );
    }
    if (action === 'give_up') {
      return fallback(
        'give_up',
        'Ovix suggests the goal cannot be pursued from this screen; it is a suggestion only — you decide.',
      );
    }
    if (action === 'type') {
      return fallback(
        'needs_typing',
        'Ovix judges the next move is typing, which it never does — the words are yours. Use computer_type (click the field first if it is not focused).',
      );
    }
    const label = which && ovixChoice(decision, which);
    if (label === null) return fallback('gate_refused');
    const index = /^\d+$/.test(label) ? Number(label) : -1;
    const verdict = (action === 'click' ? safety.elements : safety.windows)[index];
    if (!verdict) return fallback('unknown_label');
    const isActive = action !== 'click' && scene.windows[index]!.id === scene.active?.id;
    if (!verdict.offerable || isActive) return fallback('withheld_target');
    return { kind: action === 'click' ? 'click' : 'activate', index, reason: 'accepted' };
  })();
  const telemetry = {
    actionKind: action,
    index: plan.index ?? null,
    choiceConfidence: which && confidenceOf(decision, which),
    guard: (which && decision?.gate[which]?.guard) ?? null,
    goalReached: confidenceOf(decision, 'goal_reached'),
    blocked: confidenceOf(decision, 'is_blocked'),
  };
  return { ...plan, telemetry };
};
