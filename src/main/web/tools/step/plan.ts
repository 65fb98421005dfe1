/** One decided step of a bot: what is offered to the decision service, and what its answer comes to. */
import type { WebElement } from '@halvek/shared/domain/web/page';
import { cutText } from '@halvek/shared/values';
import { vetLabel } from '../../../actionSafety/links.ts';
import { urlWithoutQuery } from '../../../actionSafety/urlWithoutQuery.ts';
import {
  actionKind,
  confidenceOf,
  isBlocked,
  MAX_GOAL_CHARS,
  MAX_TITLE_CHARS,
  MORE_BELOW,
  noul,
  PAGE_RELEVANCE,
  reachable,
  readDecision,
  stepAsk,
  type StepConfig,
  whichElement,
} from '../../../browser/pilot/frame.ts';
import type { OvixAsk, OvixDecision } from '../../../ovix/port.ts';
import type { WebListing } from '../../toolPort.ts';

const WEB_CLICKABLE_ROLES = ['link', 'button', 'checkbox', 'radio'];
const MAX_HISTORY = 8;

const NOTES: Partial<Record<string, string>> = {
  goal_reached: 'Ovix judges this page already meets the goal — read it instead of acting further.',
  blocked:
    'Ovix judges this page is blocked (login wall, error, captcha or consent wall) — decide from the page below, and consider asking the user.',
  give_up: 'Ovix suggests this goal cannot be pursued from this page; it is a suggestion only — you decide.',
  needs_typing:
    'Ovix judges the next move is typing, which it never does — the words belong to you. Pick the field from the list below and use web_page_act.',
};

/** What may be clicked without a turn of the bot. "Save" and "Send" are harmless words, so submitters go by what they do. */
export const offerableIn = ({ elements, submitters }: Pick<WebListing, 'elements' | 'submitters'>): WebElement[] =>
  elements.filter(
    ({ index, disabled, credential, role, name }) =>
      !disabled &&
      !credential &&
      WEB_CLICKABLE_ROLES.includes(role) &&
      !submitters.includes(index) &&
      name.trim() &&
      !vetLabel(name),
  );

export const webOptionText = ({ role, inputType, name, inViewport }: WebElement): string =>
  `${role}${inputType ? `[${inputType}]` : ''} "${name.trim()}"${inViewport ? '' : ' (off screen — clicking it scrolls to it)'}`;

export const buildWebStepAsk = (
  goal: string,
  page: WebListing,
  offered: WebElement[],
  history: string[],
  config: StepConfig,
): OvixAsk => {
  const options = offered.map((element) => {
    const above = page.months.find(({ index }) => index === element.index);
    return [element.index, webOptionText(element) + (above ? ` (${above.month})` : '')] as const;
  });
  const state = {
    goal: cutText(goal, MAX_GOAL_CHARS),
    url: urlWithoutQuery(page.finalUrl),
    title: cutText(page.title, MAX_TITLE_CHARS),
    elements: options.map((option) => option.join(': ')),
    elements_withheld: page.elements.length - offered.length, // only how many: nobody can be steered towards one
    more_elements: page.truncated,
    history: history.slice(-MAX_HISTORY),
  };
  const questions = {
    goal_reached: noul(
      'Is the goal already achieved or already answerable from this page, with no further action?',
      'the goal is already met here',
      'more work is needed',
    ),
    is_blocked: isBlocked(
      'Is this a login wall, an error page, a captcha or a consent wall rather than the content the goal is about?',
    ),
    action_kind: actionKind(
      {
        scroll: 'scroll the page down to bring more of it into view',
        type: 'text has to be typed into a field before anything else can help',
      },
      options.length > 0 && 'click one of the listed elements',
    ),
    reachable: reachable(
      'Can the goal plausibly be advanced by clicking one of the listed elements? Answer false if none of them serves the goal, even if one has a similar name.',
    ),
    more_below: MORE_BELOW,
    needs_typing: noul(
      'Does advancing the goal require typing text into a field on this page, rather than clicking or scrolling?',
      'text must be typed first',
      'no typing is needed to advance',
    ),
    page_relevance: PAGE_RELEVANCE,
    ...whichElement(
      'Which listed element should be clicked to advance the goal? Answer with the number shown before it.',
      options,
    ),
  };
  return stepAsk({ label: 'web_page_step', state, questions }, { type: 'needs_typing' }, config);
};

export const planWebStep = (decision: OvixDecision | null, page: WebListing, offered: WebElement[]) => {
  const read = readDecision(decision, page.elements.length);
  const telemetry = {
    ...read.telemetry,
    needsTyping: confidenceOf(decision, 'needs_typing'),
    withheld: page.elements.length - offered.length,
  };
  const element = offered.find(({ index }) => index === telemetry.elementIndex);
  const plan = (kind: 'click' | 'scroll' | 'report' | 'fallback', reason: string) => ({
    kind,
    reason,
    element,
    note: NOTES[reason],
    telemetry,
  });

  if (read.reason === 'accepted') return element ? plan('click', 'accepted') : plan('fallback', 'withheld_element');
  const other = read.reason === 'action_not_accelerated' && telemetry.actionKind;
  if (other === 'scroll') return plan('scroll', 'accepted');
  if (other === 'type') return plan('fallback', 'needs_typing');
  return plan(read.reason === 'goal_reached' ? 'report' : 'fallback', read.reason);
};
