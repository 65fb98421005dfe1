/** A draft or a saved skill, while it is edited. */
import {
  BOT_TEACH_INSTRUCTION_MAX,
  BOT_TEACH_PARAM_DESCRIPTION_MAX,
  BOT_TEACH_SKILL_DESCRIPTION_MAX,
  BOT_TEACH_SKILL_NAME_MAX,
  BOT_TEACH_SUCCESS_CHECK_MAX,
  BOT_TEACH_WHEN_TO_USE_MAX,
  type TeachSkillDraft,
  type TeachSkillDraftInput,
} from '@halvek/shared/domain/teach/skill';
import { asksTeachPermission, BOT_TEACH_PARAM_EXAMPLE_MAX, canFixStep } from '@halvek/shared/domain/teach/step';

/** The skill's own texts: the limit of each, and the error beyond it. */
export const SKILL_TEXTS = {
  name: [BOT_TEACH_SKILL_NAME_MAX, 'nameTooLong'],
  whenToUse: [BOT_TEACH_WHEN_TO_USE_MAX, 'whenTooLong'],
  description: [BOT_TEACH_SKILL_DESCRIPTION_MAX, 'descriptionTooLong'],
  successCheck: [BOT_TEACH_SUCCESS_CHECK_MAX, 'successTooLong'],
} as const;
export const PARAM_TEXTS = {
  description: [BOT_TEACH_PARAM_DESCRIPTION_MAX, 'paramDescriptionTooLong'],
  example: [BOT_TEACH_PARAM_EXAMPLE_MAX, 'paramExampleTooLong'],
} as const;

export const formFrom = ({ name, description, whenToUse, successCheck, params, steps }: TeachSkillDraft) => ({
  name,
  description,
  whenToUse,
  successCheck,
  params: params.map((param) => ({ ...param, removed: false })),
  steps: steps.map((step) => ({
    ...step,
    removed: false,
    /** null: the bot fills it in each time. */
    fixed: step.value?.kind === 'literal' ? step.value.text : null,
  })),
});
export type SkillForm = ReturnType<typeof formFrom>;
export type SkillFormParam = SkillForm['params'][number];
export type SkillFormStep = SkillForm['steps'][number];

/** What the steps of a removed parameter always enter. */
const fixedByParam = ({ value }: SkillFormStep, params: SkillFormParam[]): string | null =>
  params.find(({ name, removed }) => removed && value?.kind === 'param' && value.param === name)?.example ?? null;

/** A parameter that is left out is deleted. */
export const toInput = ({ params, steps, ...texts }: SkillForm): TeachSkillDraftInput => ({
  ...texts,
  name: texts.name.trim(),
  params: params.flatMap(({ removed, ...param }) => (removed ? [] : param)),
  steps: steps.map((step) => ({
    id: step.id,
    instruction: step.instruction.slice(0, BOT_TEACH_INSTRUCTION_MAX), // only a removed step's can be longer
    ...(step.removed && { removed: true }),
    ...(canFixStep(step) && !step.removed && { fixedText: step.fixed ?? fixedByParam(step, params) }),
    ...(asksTeachPermission(step) && { confirmAllowed: step.confirmAllowed }),
  })),
});

export const isDirty = (form: SkillForm, source: TeachSkillDraft): boolean =>
  JSON.stringify(toInput(form)) !== JSON.stringify(toInput(formFrom(source)));

const paramOf = ({ removed, fixed, value }: SkillFormStep): string | null =>
  !removed && fixed === null && value?.kind === 'param' ? value.param : null;
export const usedParams = ({ steps }: SkillForm): Set<string> => new Set(steps.flatMap((step) => paramOf(step) ?? []));

/** The first step for whose value no parameter was left. */
export const stepWithoutParam = ({ steps, params }: SkillForm): number =>
  steps.findIndex((step) => paramOf(step) !== null && !params.some(({ name }) => name === paramOf(step)));

const beyond = <Key>(text: string | null, [max, key]: readonly [number, Key]) =>
  (text?.length ?? 0) > max ? key : undefined;

export const skillTextError = (form: SkillForm, key: keyof typeof SKILL_TEXTS) => {
  const text = key === 'name' ? form.name.trim() : form[key];
  return key === 'name' && text === '' ? 'nameRequired' : beyond(text, SKILL_TEXTS[key]);
};

export const paramError = (param: SkillFormParam, key: keyof typeof PARAM_TEXTS, isUsed: boolean) => {
  if (!param.removed) return beyond(param[key], PARAM_TEXTS[key]);
  if (!isUsed || key !== 'example') return undefined;
  return param.example?.trim() ? beyond(param.example, PARAM_TEXTS.example) : 'paramFixedRequired';
};

export const stepErrors = ({ removed, instruction, fixed }: SkillFormStep) =>
  removed
    ? {}
    : ({
        instruction: beyond(instruction, [BOT_TEACH_INSTRUCTION_MAX, 'instructionTooLong'] as const),
        fixed:
          fixed?.trim() === ''
            ? 'fixedTextRequired'
            : beyond(fixed, [BOT_TEACH_PARAM_EXAMPLE_MAX, 'fixedTextTooLong'] as const),
      } as const);

export const hasNoSteps = ({ steps }: SkillForm): boolean => steps.length > 0 && steps.every(({ removed }) => removed);

export const isValid = (form: SkillForm): boolean =>
  ![
    ...Object.keys(SKILL_TEXTS).map((key) => skillTextError(form, key as keyof typeof SKILL_TEXTS)),
    ...form.params.flatMap((param) => {
      const isUsed = usedParams(form).has(param.name);
      return [paramError(param, 'description', isUsed), paramError(param, 'example', isUsed)];
    }),
    ...form.steps.flatMap((step) => Object.values(stepErrors(step))),
    hasNoSteps(form),
  ].some(Boolean);
