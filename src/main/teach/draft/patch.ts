/** What a review may change. A step gets fixed text only from the person's own writing here. */
import {
  BOT_TEACH_INSTRUCTION_MAX,
  BOT_TEACH_PARAM_DESCRIPTION_MAX,
  BOT_TEACH_SKILL_DESCRIPTION_MAX,
  BOT_TEACH_SKILL_NAME_MAX,
  BOT_TEACH_SUCCESS_CHECK_MAX,
  BOT_TEACH_WHEN_TO_USE_MAX,
  type TeachParam,
  type TeachParamEdit,
  TeachSkillDraft,
  type TeachSkillDraftInput,
  type TeachSkillStep,
  type TeachStepEdit,
} from '@halvek/shared/domain/teach/skill';
import {
  asksTeachPermission,
  BOT_TEACH_PARAM_EXAMPLE_MAX,
  canFixStep,
  type TeachValue,
} from '@halvek/shared/domain/teach/step';
import { sanitizeOneLine } from '@halvek/shared/values';
import { invalid } from '../errors.ts';
import { freeParamName } from '../recorder/params.ts';
import { paramOf, paramPhrase, templateInstruction } from './phrases.ts';
import { say } from '../texts.ts';

const edited = (given: string | undefined, old: string, max: number) =>
  given === undefined ? old : sanitizeOneLine(given, max);

const withValue = (step: TeachSkillStep, value: TeachValue): TeachSkillStep => ({
  ...step,
  value,
  instruction: templateInstruction({ ...step, value }),
});

const editParam = (param: TeachParam, { description, required, example }: TeachParamEdit): TeachParam => ({
  name: param.name,
  description: edited(description, param.description, BOT_TEACH_PARAM_DESCRIPTION_MAX),
  required: required ?? param.required,
  example: example === undefined ? param.example : example && sanitizeOneLine(example, BOT_TEACH_PARAM_EXAMPLE_MAX),
});

/** A parameter that the list leaves out is deleted, and its steps keep its example as fixed text. */
const patchParams = (draft: TeachSkillDraft, edits: TeachParamEdit[], stepEdits: TeachStepEdit[]): TeachSkillDraft => {
  const unknown = edits.find(({ name }) => !draft.params.some((param) => param.name === name));
  if (unknown) throw invalid(say('unknownParam', { name: unknown.name }));
  const editOf = (param: TeachParam) => edits.find(({ name }) => name === param.name);

  const steps = draft.steps.map((step) => {
    const param = draft.params.find(({ name }) => name === paramOf(step));
    if (!param || editOf(param)) return step;
    const stepEdit = stepEdits.find(({ id }) => id === step.id);
    if (stepEdit?.removed || typeof stepEdit?.fixedText === 'string') return step;
    if (!param.example) throw invalid(say('noExample', { name: param.name }));
    return withValue(step, { kind: 'literal', text: param.example });
  });
  const params = draft.params.flatMap((param) => {
    const edit = editOf(param);
    return edit ? [editParam(param, edit)] : [];
  });
  return { ...draft, params, steps };
};

/** `before` is the draft as it was before the whole patch. */
const patchSteps = (draft: TeachSkillDraft, edits: TeachStepEdit[], before: TeachSkillDraft): TeachSkillDraft => {
  const unknown = edits.find(({ id }) => !draft.steps.some((step) => step.id === id));
  if (unknown) throw invalid(say('unknownStep', { id: unknown.id }));
  const params = [...draft.params];

  const withFixedText = (step: TeachSkillStep, fixedText: string | null): TeachSkillStep => {
    const { id, value } = step;
    if (!canFixStep(step) || !value || value.kind === 'redacted') throw invalid(say('noText', { id }));
    if (fixedText !== null) {
      const text = sanitizeOneLine(fixedText, BOT_TEACH_PARAM_EXAMPLE_MAX);
      if (!text) throw invalid(say('emptyText', { id }));
      if (value.kind === 'literal' && value.text === text) return step;
      return withValue(step, { kind: 'literal', text, ...(value.param && { param: value.param }) });
    }
    if (before.steps.find((old) => old.id === id)?.value?.kind !== 'literal') return step;
    const name = value.param ?? freeParamName(step.target, [...before.params, ...params]);
    const freed = withValue(step, { kind: 'param', param: name });
    if (!params.some((param) => param.name === name))
      params.push({ name, description: paramPhrase(name, [freed]), required: true, example: null });
    return freed;
  };

  const editStep = (step: TeachSkillStep): TeachSkillStep => {
    const { confirmAllowed, fixedText, instruction } = edits.find(({ id }) => id === step.id) ?? {};
    if (confirmAllowed && !asksTeachPermission(step)) throw invalid(say('sendsNothing', { id: step.id }));
    const next = fixedText === undefined ? step : withFixedText(step, fixedText);
    // The review sends all instructions back. One that it has not touched gives way to that of the step's new value.
    const unchanged = before.steps.find(({ id }) => id === step.id)!.instruction;
    const written = edited(instruction, unchanged, BOT_TEACH_INSTRUCTION_MAX);
    return {
      ...next,
      confirmAllowed: confirmAllowed ?? step.confirmAllowed,
      instruction: written === unchanged ? next.instruction : written,
    };
  };

  const steps = draft.steps.filter((step) => !edits.some(({ id, removed }) => removed && id === step.id)).map(editStep);
  return { ...draft, steps, params: params.filter(({ name }) => steps.some((step) => paramOf(step) === name)) };
};

/** Refuses with "bots/teach-invalid". The given draft stays as it is. */
export const applyDraftPatch = (draft: TeachSkillDraft, patch: TeachSkillDraftInput): TeachSkillDraft => {
  const withParams = patch.params ? patchParams(draft, patch.params, patch.steps ?? []) : draft;
  const patched = patch.steps ? patchSteps(withParams, patch.steps, draft) : withParams;
  const name = edited(patch.name, draft.name, BOT_TEACH_SKILL_NAME_MAX);
  if (!name) throw invalid(say('noName'));
  return TeachSkillDraft.parse({
    ...patched,
    name,
    description: edited(patch.description, draft.description, BOT_TEACH_SKILL_DESCRIPTION_MAX),
    whenToUse: edited(patch.whenToUse, draft.whenToUse, BOT_TEACH_WHEN_TO_USE_MAX),
    successCheck: edited(patch.successCheck, draft.successCheck, BOT_TEACH_SUCCESS_CHECK_MAX),
  });
};
