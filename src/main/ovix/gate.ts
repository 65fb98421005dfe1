/**
 * Which answers are sure enough to act on. The service answers every choice with some label, and confidence alone does
 * not show that acting on it is safe: a yes/no question of the same ask, its guard, must back it.
 */
import { own } from '@halvek/shared/values';
import { numberOf } from '../common/jsonFields.ts';
import type { OvixAnswer, OvixAnswers } from './protocol.ts';

/** Below it a bar would let everything pass: of two answers, one always has at least a half. */
export const OVIX_MIN_GATE_THRESHOLD = 0.5;

export interface OvixGateBars {
  /** The least confidence of a choice or a score. */
  minConfidence: number;
  minGuard: number;
  minNoul: number;
}

export interface OvixGateConfig extends OvixGateBars {
  /** The gap between the two most probable labels that makes up for too little confidence. */
  minChoiceMargin: number;
  requireGuardForChoice: boolean;
}

export const OVIX_DEFAULT_GATE: Readonly<OvixGateConfig> = {
  minConfidence: 0.85,
  minGuard: 0.7,
  minChoiceMargin: 0.4,
  minNoul: 0.85,
  requireGuardForChoice: true,
};

export interface OvixGateSpec extends Partial<OvixGateBars> {
  /** The yes/no question that must back the answer, or one for each label; null only for the `fallbackLabels`. */
  guard?: string | Readonly<Record<string, string | null>> | null;
  /** The labels on which the caller does what it would do without an answer. */
  fallbackLabels?: readonly string[];
}
export type OvixGates = Readonly<Record<string, OvixGateSpec>>;

export type OvixGateReason =
  | 'not_answered'
  | 'unguarded_choice'
  | 'ungated'
  | 'low_noul'
  | 'guard_missing'
  | 'low_guard'
  | 'low_confidence'
  | 'accepted';

export interface OvixGateVerdict {
  accepted: boolean;
  reason: OvixGateReason;
  /** For a yes/no answer, its value. */
  confidence?: number;
  guard?: number;
  /** The bars that were applied. */
  thresholds: Partial<OvixGateBars>;
}

export const isProbability = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1;

export const sanitizeOvixThreshold = (value: unknown, fallback: unknown): number =>
  Math.max(OVIX_MIN_GATE_THRESHOLD, [value, fallback].find(isProbability) ?? OVIX_DEFAULT_GATE.minConfidence);

const tuned = (under: OvixGateConfig, over: Partial<OvixGateConfig>): OvixGateConfig => ({
  minConfidence: sanitizeOvixThreshold(over.minConfidence, under.minConfidence),
  minGuard: sanitizeOvixThreshold(over.minGuard, under.minGuard),
  minChoiceMargin: Math.min(1, Math.max(0, numberOf(over.minChoiceMargin) ?? under.minChoiceMargin)),
  minNoul: sanitizeOvixThreshold(over.minNoul, under.minNoul),
  requireGuardForChoice: under.requireGuardForChoice,
});

/** Only the base, which is the port's own tuning, can do without guards; an ask's overrides cannot. */
export const resolveOvixGateConfig = (
  base: Partial<OvixGateConfig> = {},
  overrides?: Partial<OvixGateConfig>,
): OvixGateConfig => ({
  ...tuned(tuned(OVIX_DEFAULT_GATE, base), overrides ?? {}),
  requireGuardForChoice: base.requireGuardForChoice !== false,
});

export const guardNames = ({ guard }: OvixGateSpec = {}): string[] =>
  typeof guard === 'string' ? [guard] : Object.values(guard ?? {}).filter((name) => typeof name === 'string');
export const hasGuard = (spec: OvixGateSpec | undefined): boolean => guardNames(spec).length > 0;

export const isDeclaredFallbackLabel = ({ fallbackLabels }: OvixGateSpec, label: string): boolean =>
  Array.isArray(fallbackLabels) && fallbackLabels.includes(label);

/** The question that must back this label (null: none must), or what is wrong. A score has no label. */
export const resolveGuardName = (
  spec: OvixGateSpec,
  label: string | undefined,
): { name: string | null } | 'guard_missing' | 'unguarded_choice' => {
  const { guard = null } = spec;
  if (guard === null || typeof guard === 'string') return { name: guard };
  if (label === undefined || !Object.hasOwn(guard, label)) return 'guard_missing';
  const name = guard[label];
  if (typeof name === 'string') return { name };
  return isDeclaredFallbackLabel(spec, label) ? { name: null } : 'unguarded_choice';
};

export const choiceMargin = (answer: OvixAnswer): number | null => {
  if (answer.type !== 'choice') return null;
  const [first, second] = Object.values(answer.probabilities ?? {})
    .filter(Number.isFinite)
    .toSorted((a, b) => b - a);
  return second === undefined ? null : first! - second;
};

const judge = (name: string, answers: OvixAnswers, gates: OvixGates, config: OvixGateConfig): OvixGateVerdict => {
  const answer = own(answers, name);
  if (!answer) return { accepted: false, reason: 'not_answered', thresholds: {} };
  const spec = own(gates, name);
  const confidence = answer.type === 'noul' ? answer.noul : answer.confidence;
  const seen: Omit<OvixGateVerdict, 'accepted' | 'reason'> = { confidence, thresholds: {} };
  const verdict = (reason: OvixGateReason) => ({
    accepted: reason === 'accepted' || reason === 'ungated',
    reason,
    ...seen,
  });
  if (answer.type === 'choice' && !hasGuard(spec)) return verdict('unguarded_choice');
  if (!spec) return verdict('ungated');

  const apply = (bar: keyof OvixGateBars) => (seen.thresholds[bar] = sanitizeOvixThreshold(spec[bar], config[bar]));
  if (answer.type === 'noul') return verdict(confidence >= apply('minNoul') ? 'accepted' : 'low_noul');

  const minConfidence = apply('minConfidence');
  const guard = resolveGuardName(spec, answer.type === 'choice' ? answer.choice : undefined);
  if (typeof guard === 'string') return verdict(guard);
  if (guard.name !== null) {
    const minGuard = apply('minGuard');
    const backing = own(answers, guard.name);
    if (backing?.type !== 'noul') return verdict('guard_missing');
    seen.guard = backing.noul;
    if (backing.noul < minGuard) return verdict('low_guard');
  }
  const standsOut = (choiceMargin(answer) ?? -1) >= config.minChoiceMargin;
  return verdict(confidence >= minConfidence || standsOut ? 'accepted' : 'low_confidence');
};

/** Judges every question that is answered or gated. */
export const applyOvixGate = (answers: OvixAnswers, gates?: OvixGates, config?: Partial<OvixGateConfig>) => {
  const resolved = resolveOvixGateConfig(config);
  const names = new Set([...Object.keys(answers), ...Object.keys(gates ?? {})]);
  const gate = Object.fromEntries([...names].map((name) => [name, judge(name, answers, gates ?? {}, resolved)]));
  const accepted = Object.fromEntries(Object.entries(answers).filter(([name]) => gate[name]!.accepted));
  return { gate, accepted };
};
