/** What a replay must not do on its own. */
import {
  asksTeachPermission,
  isTeachGenericConfirmTerm,
  isTeachSendStep,
  recordedTeachTerm,
  type TeachStep,
} from '@halvek/shared/domain/teach/step';
import type { WebElement } from '@halvek/shared/domain/web/page';
import { firstFound } from '../../actionSafety/folding.ts';
import type { WebPageScan } from '../../web/browser/scan.ts';
import type { Pressed } from '../../web/page/contract.ts';
import { payingTerm, teachDestructiveTerm, teachStrongTerm } from '../recorder/terms.ts';

type Page = Pick<WebPageScan, 'elements'>;

/** By hand, for that very control. */
export const isAllowed = (step: TeachStep): boolean => step.confirmAllowed && asksTeachPermission(step);

/** Sends a form, whose button the step does not name. */
export const submits = ({ kind, key }: TeachStep): boolean =>
  kind === 'submit' || (kind === 'press' && (key ?? 'Enter') === 'Enter');

/** A send that the person has not allowed, or a dialog that was not there when they taught the step. */
export const confirmationAt = (step: TeachStep, element: WebElement | null, page: Page): boolean => {
  if (isTeachSendStep(step) && !step.confirmAllowed) return true;
  if (step.confirm) return false;
  return Boolean(element?.inDialog) || (submits(step) && page.elements.some(({ inDialog }) => inDialog));
};

/** null for a step that is no click on a toggle. */
export const toggleAt = ({ kind, target }: TeachStep, element: WebElement): 'set' | 'click' | 'unknown' | null => {
  if (kind !== 'click' || !target) return null;
  if (target.role !== 'checkbox' && target.role !== 'radio' && target.checked === null) return null;
  const wanted = target.checked ?? (target.role === 'radio' ? true : null);
  if (wanted === null || element.checked === null) return 'unknown';
  return element.checked === wanted ? 'set' : 'click';
};

/** The words on what the step presses; null for a click into a field, which presses nothing. */
const wordsPressed = (
  step: TeachStep,
  element: WebElement | null,
  { role, name, enter }: Pressed,
  { elements }: Page,
): string | null => {
  if (!submits(step) || role === 'button' || role === 'link')
    return role === 'textbox' || role === 'select' ? null : name;
  // Outside of forms nobody can know what Enter presses. Mostly it is the next button.
  const next = element && elements.slice(element.index + 1).find((other) => other.role === 'button');
  return enter ?? next?.name ?? '';
};

/**
 * The term by which the step reads as irreversible: in the words on what is pressed now, and in those of the question that
 * it answers. A tick of the person's lifts a bare "Confirm", and nothing else.
 */
export const destructiveAt = (
  step: TeachStep,
  element: WebElement | null,
  pressed: Pressed,
  page: Page,
): string | null => {
  const isToggle = element !== null && toggleAt(step, element) !== null;
  const termIn = isToggle || isAllowed(step) ? teachStrongTerm : teachDestructiveTerm;
  const recorded = recordedTeachTerm(step);
  if (recorded && !(termIn === teachStrongTerm && isTeachGenericConfirmTerm(recorded))) return recorded;
  const words = wordsPressed(step, element, pressed, page);
  if (words === null) return null;
  const question = isToggle ? [] : pressed.question;
  const term = firstFound([words, ...question], (text) => termIn(text) ?? undefined);
  return term ?? (isAllowed(step) && !isToggle ? payingTerm(words, question) : null);
};
