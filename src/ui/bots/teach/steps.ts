import {
  asksTeachPermission,
  goesByOrder,
  isKnownAmongTwins,
  isTeachGenericConfirmTerm,
  isTeachSendStep,
  isUnlisted,
  recordedTeachTerm,
  type TeachStep,
} from '@halvek/shared/domain/teach/step';

export const isSecret = ({ value, target }: TeachStep): boolean =>
  value?.kind === 'redacted' || target?.credential === true;

/** Older recordings don't name the frame. */
export const isFramed = ({ frame, kind, target }: TeachStep): boolean =>
  frame !== undefined || (kind === 'type' && target === null);

/** Nothing tells it from others of its name. */
const isOneOfAlike = (step: TeachStep): boolean =>
  step.target?.around === '?' && !step.target.typedBeside && !goesByOrder(step);

/** How a bot will treat the step. */
export const stepHints = (step: TeachStep) => {
  const isAllowed = asksTeachPermission(step) && step.confirmAllowed;
  const term = recordedTeachTerm(step);
  const isIrreversible = term !== null && !(isAllowed && isTeachGenericConfirmTerm(term));
  const isHandedBack = step.offSite || isIrreversible || isUnlisted(step);
  return (
    [
      isSecret(step) && 'redacted',
      step.offSite && 'offSite',
      isFramed(step) && (step.frame?.isGone ? 'frameGone' : 'framed'),
      !isFramed(step) && step.kind === 'select' && step.target?.role !== 'select' && 'select',
      !isFramed(step) && step.edit === 'changed' && 'changed',
      isIrreversible && step.kind !== 'type' && 'destructive',
      isUnlisted(step) && 'unlisted',
      !isUnlisted(step) && !isFramed(step) && isOneOfAlike(step) && 'namesakes',
      step.kind === 'click' && !isHandedBack && isKnownAmongTwins(step.target) && 'sameOne',
      isTeachSendStep(step) && !isAllowed && !isUnlisted(step) && 'confirm',
    ] as const
  ).filter((hint) => hint !== false);
};

/** What typing did to the field's text. */
const editOf = ({ edit = 'filled', value, target }: TeachStep) =>
  target === null ? 'framed' : edit === 'replaced' && value === null ? 'emptied' : edit;

/** The key of the words for what a step does. */
export const deedOf = (step: TeachStep) => {
  if (step.kind === 'type') return `edit.${editOf(step)}` as const;
  return `kind.${step.kind === 'select' && !step.value ? 'byHand' : step.kind}` as const;
};

export const targetLabel = ({ target, frame }: TeachStep): string =>
  target
    ? [(target.name || target.label || target.nearby).trim(), target.month].filter(Boolean).join(', ')
    : (frame?.name ?? '');

/** Where a step that opens a page leads. */
export const shortPath = ({ url, page }: TeachStep): string => {
  const address = URL.parse(url ?? page);
  if (!address) return url ?? page;
  return url ? address.host + address.pathname.replace(/^\/$/, '') + address.search : address.pathname;
};
