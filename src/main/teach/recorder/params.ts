import { BOT_TEACH_MAX_PARAMS, type TeachParam } from '@halvek/shared/domain/teach/skill';
import { BOT_TEACH_PARAM_NAME_MAX, type TeachStep, type TeachTarget } from '@halvek/shared/domain/teach/step';
import { isWebCredentialField, webPlainText } from '@halvek/shared/domain/web/credentialText';
import { TYPED_VALUE_MARK } from '../page/echoKit.ts';
import { say } from '../texts.ts';

export const paramSlug = (text: string): string =>
  webPlainText(text.replaceAll(TYPED_VALUE_MARK, ' '))
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^[^a-z]+/, '')
    .slice(0, BOT_TEACH_PARAM_NAME_MAX - 3) // room for a number
    .replace(/_+$/, '') || say('unnamedValue');

/** After the field, with a number if that name is taken. */
export const freeParamName = (target: TeachTarget | null, taken: readonly { name: string }[]): string => {
  const base = paramSlug(target?.label || target?.name || target?.nearby || '');
  let name = base;
  for (let n = 2; taken.some((other) => other.name === name); n++) name = `${base}_${n}`;
  return name;
};

export const sameTarget = (a: TeachTarget | null, b: TeachTarget | null): boolean =>
  a !== null && b !== null && (['role', 'name', 'label', 'inputType', 'ordinal'] as const).every((f) => a[f] === b[f]);

/** The label is a second name of the same box. */
export const isCredentialTarget = (target: TeachTarget): boolean =>
  isWebCredentialField(target) || isWebCredentialField({ ...target, name: target.label });

/** One field on one page is one parameter, however often it is filled. */
export class ParamSlots {
  readonly #slots: { name: string; target: TeachTarget; page: string; place: number | undefined }[] = [];

  nameFor(target: TeachTarget, page: string, place?: number): string {
    const known = this.#slots.find(
      (slot) => slot.page === page && slot.place === place && sameTarget(slot.target, target),
    );
    if (known) return known.name;
    const name = freeParamName(target, this.#slots);
    this.#slots.push({ name, target, page, place });
    return name;
  }

  paramsOf(steps: readonly TeachStep[]): TeachParam[] {
    return this.#slots
      .filter(({ name }) => steps.some(({ value }) => value?.kind === 'param' && value.param === name))
      .slice(0, BOT_TEACH_MAX_PARAMS)
      .map(({ name }) => ({ name, description: '', required: true, example: null }));
  }
}
