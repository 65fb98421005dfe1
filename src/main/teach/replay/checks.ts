/** What a replay must not do on its own. */
import { asksTeachPermission, isTeachSendStep, type TeachStep } from '@halvek/shared/domain/teach/step';
import type { WebElement, WebPageElements } from '@halvek/shared/domain/web/page';
import { teachDestructiveTerm, teachStrongTerm } from '../recorder/terms.ts';

type Page = Pick<WebPageElements, 'elements'>;

/** By hand, so it holds for that very control, whatever is written on it. */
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

/** The term by which the step reads as irreversible. Only the words of what is pressed count. */
export const destructiveAt = (step: TeachStep, element: WebElement | null, { elements }: Page): string | null => {
  if (!isAllowed(step)) {
    const isOther = element && element.name !== step.target?.name; // else it was judged when it was taught
    return step.destructive ?? (isOther ? teachDestructiveTerm(element.name) : null);
  }
  if (!submits(step) || step.presses || element?.role !== 'textbox') return null;
  // The recording names no button for this Enter. In most forms it is the one after the field.
  const button = elements.slice(elements.indexOf(element) + 1).find(({ role }) => role === 'button');
  return button ? teachStrongTerm(button.name) : null;
};
