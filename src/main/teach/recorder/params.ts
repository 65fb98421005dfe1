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
  const { name: own = '', label = '', nearby = '' } = target ?? {};
  const base = paramSlug((label.includes(own) && own) || label || own || nearby); // many a label says twice what its field is called
  let name = base;
  for (let n = 2; taken.some((other) => other.name === name); n++) name = `${base}_${n}`;
  return name;
};

export const sameTarget = (a: TeachTarget | null, b: TeachTarget | null): boolean =>
  a !== null && b !== null && (['role', 'name', 'label', 'inputType', 'ordinal'] as const).every((f) => a[f] === b[f]);

/** The label is a second name of the same box. */
export const isCredentialTarget = (target: TeachTarget): boolean =>
  isWebCredentialField(target) || isWebCredentialField({ ...target, name: target.label });

interface Entry {
  /** Of a field without a name. */
  place?: number;
  /** Digests of the value; empty for a short one. */
  value: string;
  /** The field has given its last value away, as for one of several new customers. */
  isNext: boolean;
}

/** One field on one page is one parameter, unless it takes several values one after the other. */
export class ParamSlots {
  /** The one that was used last is at the end. */
  readonly #slots: { name: string; target: TeachTarget; page: string; place: number | undefined; value: string }[] = [];

  nameFor(target: TeachTarget, page: string, { place, value, isNext }: Entry): string {
    const at = this.#slots.findLastIndex(
      (slot) =>
        slot.page === page &&
        slot.place === place &&
        sameTarget(slot.target, target) &&
        (!isNext || (value !== '' && slot.value === value)),
    );
    const name = at < 0 ? freeParamName(target, this.#slots) : this.#slots.splice(at, 1)[0]!.name;
    this.#slots.push({ name, target, page, place, value });
    return name;
  }

  paramsOf(steps: readonly TeachStep[]): TeachParam[] {
    const names = new Set(steps.flatMap(({ value }) => (value?.kind === 'param' ? value.param : [])));
    return [...names]
      .slice(0, BOT_TEACH_MAX_PARAMS)
      .map((name) => ({ name, description: '', required: true, example: null }));
  }
}
