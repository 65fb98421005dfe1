import { expect, test } from 'vitest';
import { choice, noul, score } from '../../../test/peers/decisionService/server.ts';
import { filterOvixAnswers } from './filter.ts';
import { applyOvixGate, OVIX_DEFAULT_GATE, type OvixGateSpec, resolveOvixGateConfig } from './gate.ts';
import { type OvixAsk, ovixRubricLevel } from './port.ts';
import type { OvixAnswer, OvixQuestions } from './protocol.ts';
import { validateOvixAsk } from './validate.ts';

const questions: OvixQuestions = {
  pick: { type: 'choice', criteria: { click: null, stay: null } },
  safe: { type: 'noul' },
  risk: { type: 'score', criteria: ['none', 'some', 'much'] },
};
const guarded = { guard: 'safe' };
const perLabel = { guard: { click: 'safe', stay: null }, fallbackLabels: ['stay'] };
const pick = (spec: OvixGateSpec) => ({ gates: { pick: spec } });
const named = (...names: string[]) => ({
  questions: Object.fromEntries(names.map((name) => [name, questions.safe!])),
  gates: {},
});

test.each<[Partial<OvixAsk>, string[]]>([
  [{ state: 'é'.repeat(16_383), deadlineMs: 100, ...pick(perLabel) }, []],
  [{ state: `${'é'.repeat(16_383)}.` }, ['state_too_large']],
  [{ state: 5 as never }, ['bad_state']],
  [{ state: [1n] }, ['bad_state']],
  [named(), ['no_questions']],
  [
    { ...named(...'abcdefghi'.split(''), 'a-b', 'x'.repeat(49)), deadlineMs: 150.5 },
    ['too_many_questions', 'bad_question_name', 'bad_question_name', 'bad_deadline'],
  ],
  [{ gateConfig: { minConfidence: 0.3, minNoul: 2 } }, ['bad_gate_threshold', 'bad_gate_threshold']],
  [{ gates: { constructor: {} } }, ['gate_for_unknown_question', 'unguarded_choice']],
  [pick({ guard: 'toString' }), ['guard_not_a_question']],
  [pick({ guard: 'risk' }), ['guard_not_noul']],
  [pick({ guard: perLabel.guard }), ['unguarded_choice']],
  [pick({ guard: { click: 'safe' } }), ['guard_missing_for_label']],
])('ask %# has the problems it should', (ask, expected) => {
  const { problems } = validateOvixAsk({ questions, state: 's', ...pick(guarded), ...ask });
  expect(problems.map(({ problem }) => problem)).toEqual(expected);
  expect(JSON.stringify(problems.filter(({ detail }) => detail.includes('option #')))).not.toContain('stay');
});

test.each<[string, OvixAnswer, string | undefined]>([
  ['pick', choice('stay'), undefined],
  ['pick', choice('constructor'), 'unoffered_choice'],
  ['pick', noul(1), 'wrong_type'],
  ['safe', score(1), 'wrong_type'],
  ['risk', score(2), undefined],
  ['risk', score(2.1), 'off_rubric_score'],
  ['risk', score(-0.1), 'off_rubric_score'],
  ['toString', noul(1), 'unsolicited'],
])('the answer to %s, %j, is dropped as: %s', (name, answer, rejection) => {
  expect(filterOvixAnswers({ [name]: answer }, questions)).toEqual(
    rejection ? { answers: {}, rejected: { [name]: rejection } } : { answers: { [name]: answer }, rejected: {} },
  );
});

const unsure = (second: number) => ({ ...choice('click', 0.7), probabilities: { stay: second, click: 0.7 } });

test.each<[string, OvixAnswer | null, OvixGateSpec | null, number | null]>([
  ['accepted', choice('click', 0.85), guarded, 0.7],
  ['accepted', unsure(0.2), guarded, 0.8],
  ['accepted', choice('stay'), perLabel, 0],
  ['accepted', score(1, 0.6), { minConfidence: 0.6 }, null],
  ['ungated', score(1, 0.1), null, null],
  ['low_confidence', unsure(0.4), guarded, 0.8],
  ['low_confidence', score(1, 0.45), { minConfidence: 0.1 }, null],
  ['low_guard', unsure(0), guarded, 0.69],
  ['low_guard', choice('click'), { ...perLabel, minGuard: 0.9 }, 0.8],
  ['low_noul', noul(0.84), {}, null],
  ['guard_missing', choice('click'), guarded, null],
  ['guard_missing', choice('constructor'), perLabel, 1],
  ['guard_missing', score(1), perLabel, 1],
  ['unguarded_choice', choice('click'), null, 1],
  ['unguarded_choice', choice('stay'), { guard: perLabel.guard }, 1],
  ['not_answered', null, {}, 1],
])('the gate says %s to %j under %j, backed by %s', (reason, answer, spec, safe) => {
  const answers = { ...(answer && { q: answer }), ...(safe !== null && { safe: noul(safe) }) };
  const { gate, accepted } = applyOvixGate(answers, spec ? { q: spec } : {});
  expect([gate.q!.reason, 'q' in accepted]).toEqual([reason, ['accepted', 'ungated'].includes(reason)]);
});

test('no tuning switches the gate off', () => {
  const base = { minConfidence: 0.3, minGuard: 1.2, minChoiceMargin: 7 };
  expect(resolveOvixGateConfig(base, { minNoul: '0.9' as never, requireGuardForChoice: false })).toEqual({
    ...OVIX_DEFAULT_GATE,
    minConfidence: 0.5,
    minChoiceMargin: 1,
  });
});

test('a score is read as the nearest level of its rubric', () => {
  expect([1.5, 0.4, 2.2, NaN, null].map((value) => ovixRubricLevel(value, 3))).toEqual([2, 0, null, null, null]);
});
