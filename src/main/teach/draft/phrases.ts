/** A step in words, by fixed rules. A model reads them, and they are stored: one wording. */
import { BOT_TEACH_INSTRUCTION_MAX, BOT_TEACH_PARAM_DESCRIPTION_MAX } from '@halvek/shared/domain/teach/skill';
import type { TeachSkillStep } from '@halvek/shared/domain/teach/skill';
import { isKnownAmongTwins, type TeachStep, type TeachTarget } from '@halvek/shared/domain/teach/step';
import type { WebElementRole } from '@halvek/shared/domain/web/page';
import { sanitizeOneLine } from '@halvek/shared/values';
import { TYPED_VALUE_MARK } from '../page/echoKit.ts';
import { sameTarget } from '../recorder/params.ts';

const ROLE_WORD: Record<WebElementRole, string> = {
  link: 'link',
  button: 'button',
  textbox: 'field',
  checkbox: 'checkbox',
  radio: 'option',
  select: 'list',
  other: 'element',
};

export const NO_NAME = '(no name)';

export const targetPhrase = (target: TeachTarget | null): string => {
  if (!target) return 'the page';
  const { role, name, label, nearby, ordinal, month } = target;
  const isNumbered = ordinal > 0 && (name || !(label || nearby)); // by its place among those of its name
  const which = month ? ` of ${month}` : isNumbered ? ` (#${ordinal + 1} with that name)` : '';
  const shown = role === 'select' ? name.replace(` ${TYPED_VALUE_MARK}`, '') : name;
  return `the ${ROLE_WORD[role]} «${shown || label || nearby || NO_NAME}»${which}`;
};

/** A bot's list holds many skills, and is cut at its end. */
const MAX_PRESSES = 300;

/** What a skill presses in each run, whatever its parameters are: also the record that the person opened. */
export const fixedPresses = (steps: readonly TeachStep[]): string => {
  const presses = steps.flatMap(({ kind, target }) =>
    kind === 'click' && target && !target.name.includes(TYPED_VALUE_MARK)
      ? `«${target.name || target.label || target.nearby || NO_NAME}»${isKnownAmongTwins(target) ? ' (of several: the one that the user pressed)' : ''}`
      : [],
  );
  return sanitizeOneLine([...new Set(presses)].join(', '), MAX_PRESSES);
};

/** A box is known to people by its label rather than its name. */
export const fieldText = (target: TeachTarget | null): string => target?.label || target?.name || target?.nearby || '';

/** The name of the parameter that a step enters. */
export const paramOf = ({ value }: TeachStep): string | null => (value?.kind === 'param' ? value.param : null);

const valuePhrase = ({ value }: TeachStep): string => {
  if (!value) return '';
  if (value.kind === 'param') return `{{${value.param}}}`;
  return value.kind === 'literal' ? JSON.stringify(value.text) : "(the person's secret)";
};

const clickPhrase = (target: TeachTarget | null): string => {
  const phrase = targetPhrase(target);
  if (!target || target.checked === null) return `Click ${phrase}`;
  if (target.role === 'checkbox' || target.role === 'radio')
    return `Turn ${phrase} ${target.checked ? 'on' : 'off'} (click it only if it is not)`;
  return target.checked ? `Select ${phrase} (click it only if it is not selected)` : `Click ${phrase}`;
};

const framePhrase = ({ frame }: TeachStep): string =>
  frame?.name ? `the frame «${frame.name}»` : 'a frame of the page';

/** What typing does to the text that the field may hold. `value` is empty where the person emptied the field. */
export const typePhrase = (step: TeachStep, value: string): string => {
  const { edit, joint, target } = step;
  const field = targetPhrase(target);
  if (!target) return `The person writes into ${framePhrase(step)}, where no bot can type`;
  if (edit === 'changed') return `The person changes a part of the text in ${field} (a skill cannot repeat that)`;
  if (!value) return `Empty ${field}`;
  if (edit === 'replaced') return `Replace the whole text in ${field} with ${value}`;
  if (edit !== 'added') return `Type ${value} into ${field}`;
  return `Add ${value} at the end of the text in ${field}${joint?.includes('\n') ? ', on a line of its own' : ''}`;
};

const stepPhrase = (step: TeachStep): string => {
  const phrase = targetPhrase(step.target);
  switch (step.kind) {
    case 'navigate':
      return `Open ${step.url ?? step.page}`;
    case 'click':
      return step.picks ? 'Click the suggestion for what was typed' : clickPhrase(step.target);
    case 'submit':
      return `Submit the form of ${phrase}`;
    case 'type':
      return step.value?.kind === 'redacted'
        ? `The person types their secret into ${phrase} (sign in first; a bot never types it)`
        : typePhrase(step, valuePhrase(step));
    case 'select':
      if (step.value) return `Choose ${valuePhrase(step)} in ${phrase}`;
      if (step.frame?.isGone)
        return `The person closes ${framePhrase(step)} (passed over where the page does not show it)`;
      if (step.frame) return `The person presses something in ${framePhrase(step)}, where no bot has hands`;
      return `The person drags ${phrase} or uses a shortcut there (a skill cannot repeat that)`;
    case 'press':
      return `Press ${step.key ?? 'Enter'}${step.target ? ` in ${phrase}` : ''}`;
    case 'scroll':
      return `Scroll ${(step.deltaY ?? 0) < 0 ? 'up' : 'down'} ${Math.abs(step.deltaY ?? 0)} px`;
  }
};

export const templateInstruction = (step: TeachStep): string =>
  sanitizeOneLine(stepPhrase(step), BOT_TEACH_INSTRUCTION_MAX);

export const instructionOf = (step: TeachSkillStep): string => step.instruction || templateInstruction(step);

/** Describes a parameter by the first step that enters it. */
export const paramPhrase = (name: string, steps: readonly TeachStep[]): string => {
  const step = steps.find((one) => paramOf(one) === name);
  const ofField = steps.flatMap((one) => (sameTarget(one.target, step?.target ?? null) && paramOf(one)) || []);
  const which = [...new Set(ofField)].indexOf(name) + 1;
  const how =
    step?.kind === 'select'
      ? 'Chosen in'
      : step?.edit === 'added'
        ? 'Added at the end of the text in'
        : step?.edit === 'replaced'
          ? 'The whole new text of'
          : 'Typed into';
  const where = `${how} ${targetPhrase(step?.target ?? null)}`;
  const turn = which > 1 ? `, as value ${which} there` : '';
  return sanitizeOneLine(`${where} while teaching${turn} (the value was not kept).`, BOT_TEACH_PARAM_DESCRIPTION_MAX);
};
