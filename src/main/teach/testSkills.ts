/** For tests: steps and skills from the few fields that matter. */
import { TaughtSkillFile, type TaughtSkillSummary, TeachSkillStep } from '@halvek/shared/domain/teach/skill';
import type { z } from 'zod';

export type StepFields = Omit<z.input<typeof TeachSkillStep>, 'id' | 'at'> & { at?: number };

export const click = (name: string, more: Partial<StepFields> = {}): StepFields => ({
  kind: 'click',
  target: { role: 'button', name },
  ...more,
});
/** Without a parameter, a secret is typed. */
export const typing = (name: string, param?: string): StepFields => ({
  kind: 'type',
  target: { role: 'textbox', name },
  value: param ? { kind: 'param', param } : { kind: 'redacted' },
});

export const skillFile = (steps: StepFields[], more: Partial<z.input<typeof TaughtSkillFile>> = {}) =>
  TaughtSkillFile.parse({
    version: 1,
    name: 'Add a note',
    taughtAs: 'Add a note',
    accountId: 'crm',
    site: 'https://crm.example',
    params: steps.flatMap(({ value }) => (value?.kind === 'param' ? [{ name: value.param }] : [])),
    steps: steps.map((step, at) => TeachSkillStep.parse({ id: `s${at + 1}`, at: 0, ...step })),
    compiledBy: 'template',
    recordedAt: 0,
    updatedAt: 0,
    ...more,
  });

export const skillSummary = (id: string, more: Partial<TaughtSkillSummary> = {}): TaughtSkillSummary => ({
  ...skillFile([]),
  id,
  stepCount: 0,
  presses: '',
  botIds: [],
  ...more,
});
