/** What the decided steps of the maestro and of bots share: the bars, the common questions, the order of planning. */
import { OVIX_DEFAULT_GATE, type OvixGates } from '../../ovix/gate.ts';
import { gateNum, numberFromEnv } from '../../ovix/envBars.ts';
import { type OvixAsk, ovixChoice, type OvixDecision, ovixNoul, ovixRubricLevel, ovixScore } from '../../ovix/port.ts';
import type { OvixNoulQuestion, OvixQuestions } from '../../ovix/protocol.ts';

export const MAX_GOAL_CHARS = 400;
export const MAX_TITLE_CHARS = 200;
export const SCROLL_DELTA = 600;
export const PAGE_RELEVANCE_RUBRIC = [
  'unrelated to the goal',
  'tangentially related',
  'related, but the answer is not on this page',
  'most of the answer is on this page',
  'this page fully answers the goal',
];

export type StepConfig = ReturnType<typeof stepConfig>;
export const stepConfig = (prefix: string, deadlineName: string) => {
  const bar = (name: string, fallback: number) => gateNum(prefix + name, process.env[prefix + name], fallback);
  return {
    tauChoice: bar('TAU_CHOICE', OVIX_DEFAULT_GATE.minConfidence),
    tauGuard: bar('TAU_GUARD', OVIX_DEFAULT_GATE.minGuard),
    tauGoal: bar('TAU_GOAL', 0.95),
    tauBlocked: bar('TAU_BLOCKED', 0.6),
    deadlineMs: numberFromEnv(deadlineName, 3000, 100, 5000), // 800 ms fail the first decision after a pause
  };
};

export const noul = (instructions: string, yes: string, no: string): OvixNoulQuestion => ({
  type: 'noul',
  instructions,
  criteria: { true: yes, false: no },
});
export const reachable = (instructions: string) =>
  noul(instructions, 'one of the listed elements serves the goal', 'none of them does');
export const isBlocked = (instructions: string) =>
  noul(instructions, 'the page is blocked', 'the page shows real content');
export const MORE_BELOW = noul(
  'Is content that would help with the goal likely below the visible part of the page?',
  'there is likely more below',
  'the page is fully visible or scrolling will not help',
);
export const PAGE_RELEVANCE = {
  type: 'score',
  instructions: 'How much of the goal does this page answer?',
  criteria: PAGE_RELEVANCE_RUBRIC,
} as const;

/** `click` is left out where there is nothing to click. */
export const actionKind = (own: Record<string, string>, click: string | false) =>
  ({
    type: 'choice',
    instructions: 'Which single action best advances the goal from this page?',
    criteria: {
      ...own,
      read_again: 'none of the above — hand the page back to the model to decide',
      give_up: 'this goal cannot be pursued from this page at all',
      ...(click && { click }),
    },
  }) as const;

/** `options` are the texts by their positions. */
export const whichElement = (instructions: string, options: (readonly [number, string])[]): OvixQuestions =>
  options.length > 0 ? { which_element: { type: 'choice', instructions, criteria: Object.fromEntries(options) } } : {};

export const askSettings = ({ tauChoice, tauGuard, deadlineMs }: StepConfig) => ({
  gateConfig: { minConfidence: tauChoice, minGuard: tauGuard, minNoul: OVIX_DEFAULT_GATE.minNoul },
  deadlineMs,
});

/** `ownGuards` names the question that must back each action beside scrolling and clicking. */
export const stepAsk = (
  ask: Pick<OvixAsk, 'label' | 'state' | 'questions' | 'signal'>,
  ownGuards: Record<string, string>,
  config: StepConfig,
): OvixAsk => {
  const canClick = 'which_element' in ask.questions;
  const gates: OvixGates = {
    goal_reached: { minNoul: config.tauGoal },
    is_blocked: { minNoul: config.tauBlocked },
    action_kind: {
      guard: {
        scroll: 'more_below',
        ...ownGuards,
        read_again: null,
        give_up: null,
        ...(canClick && { click: 'reachable' }),
      },
      fallbackLabels: ['read_again', 'give_up'],
    },
    ...(canClick && { which_element: { guard: 'reachable' } }),
  };
  return { ...ask, gates, ...askSettings(config) };
};

export const confidenceOf = (decision: OvixDecision | null, name: string) => decision?.gate[name]?.confidence ?? null;

type Reason =
  | 'accepted'
  | 'no_decision'
  | 'goal_reached'
  | 'blocked'
  | 'gate_refused'
  | 'give_up'
  | 'action_not_accelerated'
  | 'unknown_label';

/** What a decision about a page with so many elements asks for. Only "accepted" is a click, on `elementIndex`. */
export const readDecision = (decision: OvixDecision | null, elementCount: number) => {
  const [action, label] = [ovixChoice(decision, 'action_kind'), ovixChoice(decision, 'which_element')];
  const reason = ((): Reason => {
    if (!decision) return 'no_decision';
    if (ovixNoul(decision, 'goal_reached') !== null) return 'goal_reached';
    if (ovixNoul(decision, 'is_blocked') !== null) return 'blocked';
    if (action === null || action === 'read_again') return 'gate_refused';
    if (action === 'give_up') return 'give_up';
    if (action !== 'click') return 'action_not_accelerated';
    if (label === null) return 'gate_refused';
    return /^\d+$/.test(label) && Number(label) < elementCount ? 'accepted' : 'unknown_label';
  })();
  const relevance = ovixScore(decision, 'page_relevance');
  const telemetry = {
    actionKind: action,
    elementIndex: reason === 'accepted' ? Number(label) : null,
    choiceConfidence: confidenceOf(decision, 'which_element'),
    reachable: decision?.gate.which_element?.guard ?? null,
    goalReached: confidenceOf(decision, 'goal_reached'),
    blocked: confidenceOf(decision, 'is_blocked'),
    relevance,
    relevanceLevel: ovixRubricLevel(relevance, PAGE_RELEVANCE_RUBRIC.length),
  };
  return { reason, telemetry };
};
