/** The steps by which the person signed in while teaching. A replay on a signed-in account passes over them. */
import { isTeachSendStep, type TeachStep } from '@halvek/shared/domain/teach/step';
import { submits } from './checks.ts';

const IDENTIFIER = /e-?mail|user|usu[aá]rio|login|cpf|cnpj|telefone|phone/i;
const PERSONAL = /\b(cpf|ssn|cvv|cvc)\b|social security|\bcard\b|cart[aã]o/i;

export const isSecretStep = ({ kind, value }: TeachStep): boolean => kind === 'type' && value?.kind === 'redacted';

const isIdentifierStep = ({ kind, target }: TeachStep) =>
  kind === 'type' && target !== null && (target.inputType === 'email' || IDENTIFIER.test(target.name));
/** Many a sign-in asks in a frame whether a person is there. */
const isInFrame = ({ kind, target }: TeachStep) => kind === 'select' && target === null;
const sendsForm = (step: TeachStep) => submits(step) || (step.kind === 'click' && step.navigates);

/** Whether a secret is a number of somebody's, or of their card, in a form that asks for more than a sign-in does. */
export const isOfRecord = (steps: readonly TeachStep[], at: number): boolean => {
  const { page, target } = steps[at]!;
  if (!target || !PERSONAL.test(`${target.name} ${target.label}`)) return false;
  const endsForm = (step: TeachStep) => step.page !== page || isTeachSendStep(step);
  const start = steps.slice(0, at).findLastIndex(endsForm) + 1;
  const length = steps.slice(start).findIndex(endsForm);
  const form = steps.slice(start, length < 0 ? undefined : start + length);
  return form.some((step) => step.value?.kind === 'param' && !isIdentifierStep(step));
};

/** From the position of each block's first step to that after its last. */
export const loginBlocks = (steps: readonly TeachStep[]): Map<number, number> => {
  const blocks = new Map<number, number>();
  let end = 0;
  for (const [at, secret] of steps.entries()) {
    if (at < end || !isSecretStep(secret)) continue;
    const onItsPage = (step: TeachStep | undefined, test: (step: TeachStep) => boolean) =>
      step?.page === secret.page && test(step);
    if (isOfRecord(steps, at)) continue;
    let start = at;
    while (start > end && onItsPage(steps[start - 1], (step) => isIdentifierStep(step) || isInFrame(step))) start--;
    end = at + 1;
    while (onItsPage(steps[end], isSecretStep)) end++;
    let next = end;
    while (onItsPage(steps[next], isInFrame)) next++;
    if (next < steps.length && sendsForm(steps[next]!)) end = next + 1;
    if (!steps.slice(start, end).some(({ offSite }) => offSite)) blocks.set(start, end);
  }
  return blocks;
};
