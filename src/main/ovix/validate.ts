/** What is wrong with an ask. One with any problem never leaves the process; nothing is repaired. */
import { own } from '@halvek/shared/values';
import {
  guardNames,
  hasGuard,
  isProbability,
  OVIX_DEFAULT_GATE,
  OVIX_MIN_GATE_THRESHOLD,
  type OvixGateBars,
  type OvixGateConfig,
  type OvixGateSpec,
  resolveGuardName,
} from './gate.ts';
import type { OvixAsk } from './port.ts';
import { OVIX_LIMITS, OVIX_QUESTION_NAME_RE, type OvixLimits, type OvixQuestions } from './protocol.ts';

export interface OvixAskProblem {
  problem:
    | 'no_questions'
    | 'too_many_questions'
    | 'bad_question_name'
    | 'bad_state'
    | 'state_too_large'
    | 'bad_deadline'
    | 'bad_gate_threshold'
    | 'gate_for_unknown_question'
    | 'guard_not_a_question'
    | 'guard_not_noul'
    | 'unguarded_choice'
    | 'guard_missing_for_label';
  /** For the log. So it names an option by its place: labels are often made of the text of a page. */
  detail: string;
}
type Problems = Generator<OvixAskProblem>;
type Limits = Pick<OvixLimits, 'maxQuestions' | 'maxStateBytes'>;

const WHY_GUARDS =
  'A choice ALWAYS returns a label and confidence alone admitted 11 of 15 unreachable goals (ARCHITECTURE §3.1)';

export const validateOvixAsk = (
  ask: OvixAsk,
  config: OvixGateConfig = OVIX_DEFAULT_GATE,
  limits: Limits = OVIX_LIMITS,
): { ok: boolean; problems: OvixAskProblem[] } => {
  const { questions, gates } = ask;
  const problems = [
    ...questionProblems(Object.keys(questions), limits),
    ...stateProblems(ask.state, limits),
    ...deadlineProblems(ask.deadlineMs),
    ...thresholdProblems('gateConfig', ask.gateConfig ?? {}),
    ...Object.entries(gates ?? {}).flatMap(([name, spec]) => [...specProblems(name, spec, questions)]),
    ...(config.requireGuardForChoice ? unguardedChoices(ask) : []),
  ];
  return { ok: problems.length === 0, problems };
};

function* questionProblems(names: string[], { maxQuestions }: Limits): Problems {
  if (names.length === 0) yield { problem: 'no_questions', detail: 'a decide frame needs at least one question' };
  if (names.length > maxQuestions) {
    yield { problem: 'too_many_questions', detail: `${names.length} questions, max ${maxQuestions}` };
  }
  for (const name of names) if (!OVIX_QUESTION_NAME_RE.test(name)) yield { problem: 'bad_question_name', detail: name };
}

function* stateProblems(state: unknown, { maxStateBytes }: Limits): Problems {
  const type = state === null ? 'null' : typeof state;
  if (type !== 'string' && type !== 'object') {
    yield { problem: 'bad_state', detail: `state must be a string, object or array (got ${type})` };
    return;
  }
  try {
    const bytes = Buffer.byteLength(JSON.stringify(state));
    if (bytes > maxStateBytes) yield { problem: 'state_too_large', detail: `${bytes} bytes, max ${maxStateBytes}` };
  } catch {
    yield { problem: 'bad_state', detail: 'state is not JSON-serializable' };
  }
}

function* deadlineProblems(deadlineMs: number | undefined): Problems {
  if (deadlineMs === undefined || (Number.isInteger(deadlineMs) && deadlineMs >= OVIX_LIMITS.minDeadlineMs)) return;
  yield { problem: 'bad_deadline', detail: `${deadlineMs} is under ${OVIX_LIMITS.minDeadlineMs} ms or not an integer` };
}

function* thresholdProblems(owner: string, source: Partial<OvixGateBars>): Problems {
  const floor = OVIX_MIN_GATE_THRESHOLD;
  for (const key of ['minConfidence', 'minGuard', 'minNoul'] as const) {
    const value = source[key];
    if (value === undefined || (isProbability(value) && value >= floor)) continue;
    const why = isProbability(value)
      ? `is under the floor ${floor}: a threshold that low switches the gate off (a Choice ALWAYS returns a label), so it runs at ${floor}`
      : '(need a finite number in [0, 1])';
    yield { problem: 'bad_gate_threshold', detail: `${owner}.${key} = ${value} ${why}` };
  }
}

function* specProblems(name: string, spec: OvixGateSpec, questions: OvixQuestions): Problems {
  const question = own(questions, name);
  if (!question) {
    yield { problem: 'gate_for_unknown_question', detail: name };
    return;
  }
  yield* thresholdProblems(name, spec);
  for (const guard of guardNames(spec)) {
    const type = own(questions, guard)?.type;
    if (!type) yield { problem: 'guard_not_a_question', detail: `${name} -> ${guard}` };
    else if (type !== 'noul') yield { problem: 'guard_not_noul', detail: `${name} -> ${guard} is a ${type}` };
  }
  if (question.type !== 'choice') return;

  const guards = Object.keys(question.criteria).map((label) => resolveGuardName(spec, label));
  const options = (fault: string) =>
    guards.flatMap((guard, index) => (guard === fault ? `${name} -> option #${index} of ${guards.length}` : []));
  for (const option of options('unguarded_choice')) {
    const detail = `${option} is mapped to null but is not in fallbackLabels, so nothing says its outcome IS the fallback. ${WHY_GUARDS}: either name a Noul asked in the same frame, or declare the label — gates: { ${name}: { guard: {...}, fallbackLabels: ['<label>'] } }.`;
    yield { problem: 'unguarded_choice', detail };
  }
  for (const option of options('guard_missing')) {
    const detail = `${option} has no guard (use null only for a label whose outcome IS the fallback)`;
    yield { problem: 'guard_missing_for_label', detail };
  }
}

function* unguardedChoices({ questions, gates }: OvixAsk): Problems {
  for (const [name, { type }] of Object.entries(questions)) {
    if (type !== 'choice' || hasGuard(own(gates ?? {}, name))) continue;
    const detail = `choice "${name}" is asked without a guard. ${WHY_GUARDS}, so there is NO exemption — not even for a choice over our own tool names. Name a Noul asked in the same frame: gates: { ${name}: { guard: '<noul>' } }, or one guard per option class, where a label whose outcome IS the fallback is mapped to null AND declared: { guard: { click: 'reachable', scroll: 'more_below', read_again: null }, fallbackLabels: ['read_again'] }.`;
    yield { problem: 'unguarded_choice', detail };
  }
}
