import { TeachSkillDraft } from '@halvek/shared/domain/teach/skill';
import { expect, test } from 'vitest';
import { formFrom, stepWithoutParam } from './skillForm.ts';

test('the review tells at which step a skill with too many values stops, until that has a fixed text', () => {
  const steps = ['a', 'b'].map((param, at) => ({
    id: `s${at + 1}`,
    at,
    kind: 'type',
    value: { kind: 'param', param },
  }));
  const form = formFrom(
    TeachSkillDraft.parse({ name: 'Invoice', params: [{ name: 'a' }], steps, compiledBy: 'claude' }),
  );
  expect(stepWithoutParam(form)).toBe(1);
  expect(stepWithoutParam({ ...form, steps: form.steps.map((step) => ({ ...step, fixed: 'x' })) })).toBe(-1);
});
