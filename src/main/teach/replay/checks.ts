/** What a replay must not do on its own. */
import { isTeachGenericConfirmTerm, isTeachSendStep, type TeachStep } from '@halvek/shared/domain/teach/step';
import type { WebElement, WebPageElements } from '@halvek/shared/domain/web/page';
import { firstFound } from '../../actionSafety/folding.ts';
import { teachDestructiveTerm, teachStrongTerm } from '../recorder/terms.ts';

type Page = Pick<WebPageElements, 'elements' | 'title'>;

export const isAllowedSend = (step: TeachStep): boolean => step.confirmAllowed && isTeachSendStep(step);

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

/** The controls after this one, up to the first button: the one that a submit presses. */
const restOfForm = (element: WebElement, { elements }: Page): WebElement[] => {
  const following = elements.slice(elements.indexOf(element) + 1);
  const button = following.findIndex(({ role }) => role === 'button');
  return button < 0 ? following : following.slice(0, button + 1);
};

/** The term by which the step reads as irreversible. A bare "Confirm" is none for typing, or once it is allowed. */
export const destructiveAt = (step: TeachStep, element: WebElement | null, page: Page): string | null => {
  const lenient = step.kind === 'type' || isAllowedSend(step);
  if (step.destructive && !(lenient && isTeachGenericConfirmTerm(step.destructive))) return step.destructive;
  const controls = element ? [element, ...(submits(step) ? restOfForm(element, page) : [])] : [];
  const texts = [...controls.map(({ name }) => name), ...(submits(step) ? [page.title] : [])];
  const termIn = lenient ? teachStrongTerm : teachDestructiveTerm;
  return firstFound(texts, (text) => termIn(text) ?? undefined) ?? null;
};
