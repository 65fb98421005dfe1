/** One decided step of the maestro: the questions about a page, and the one link that their answers may open. */
import { cutText } from '@halvek/shared/values';
import { ACTIVATION_REASONS, vetActivation } from '../../actionSafety/links.ts';
import { urlWithoutQuery } from '../../actionSafety/urlWithoutQuery.ts';
import { numberFromEnv } from '../../ovix/envBars.ts';
import type { OvixAsk, OvixDecision, OvixPort } from '../../ovix/port.ts';
import type { PageProbe } from '../page/contract.ts';
import type { BrowserPlan, BrowserRefusal, StepRequest } from './contract.ts';
import {
  actionKind,
  isBlocked,
  MAX_GOAL_CHARS,
  MAX_TITLE_CHARS,
  MORE_BELOW,
  noul,
  PAGE_RELEVANCE,
  reachable,
  readDecision,
  stepAsk,
  stepConfig,
  whichElement,
} from './frame.ts';

export const browserStepConfig = () => stepConfig('EVU_OVIX_', 'EVU_OVIX_BROWSER_DEADLINE_MS');
export const settleMs = () => numberFromEnv('EVU_OVIX_BROWSER_SETTLE_MS', 500, 0, 10_000);

const NOTES: Partial<Record<string, string>> = {
  goal_reached: 'Ovix judges this page already answers the goal — read the text above instead of navigating further.',
  blocked:
    'Ovix judges this page is blocked (error, login wall, paywall or captcha) — the page below is what the agent sees.',
  give_up: 'Ovix suggests giving up on this page; it is a suggestion only — you decide.',
};

const NETS: [BrowserRefusal['net'], readonly string[]][] = [
  ['denylist', ['destructive_term', 'label_alphabet', 'label_too_long']],
  ['redirect', ['redirect_refused']],
  ['activation', ACTIVATION_REASONS],
  [
    'recheck',
    'gone changed moved covered no_hit no_hit_test href_changed verify_failed no_facts no_pane navigate_failed'.split(
      ' ',
    ),
  ],
];

const refusalNote = ({ element, net, reason }: BrowserRefusal, moved: boolean): string => {
  const chose = `Ovix chose element ${element}`;
  const again = `Choosing element ${element} again will be refused again`;
  if (net === 'recheck')
    return `${chose} but it no longer passes the checks at the moment of acting (${reason}) — nothing happened. Decide from the page below.`;
  if (net !== 'redirect') {
    const which = net === 'denylist' ? 'the destructive-action check (net 2)' : 'the activation check (net 1)';
    return `${chose} but ${which} refused it (${reason}) — nothing happened. ${again}; pick a different element.`;
  }
  return moved
    ? `${chose} and the pane followed the link, but the page it led to tried to redirect to a URL that fails the destructive-action check — that redirect was cancelled. The pane is now on the page that tried to redirect; the page below is that page, so element numbers from before no longer apply. Do not expect it to go anywhere on its own; decide from the page below.`
    : `${chose} but the link redirected to a URL that fails the destructive-action check — the redirect was cancelled and the pane stayed on this page. ${again}; decide from the page below.`;
};

/** Only our own words get through: a refusal is written into the ledger. */
export const refusal = (element: number, reason: string, moved = false) => {
  const net = NETS.find(([, reasons]) => reasons.includes(reason))?.[0];
  const refused: BrowserRefusal = net ? { element, net, reason } : { element, net: 'recheck', reason: 'unverified' };
  return { refused, note: refusalNote(refused, moved) };
};

/** Every clickable is listed; a choice that is not safe is caught afterwards. */
const buildStepAsk = ({ goal, probe, history, signal }: StepRequest): OvixAsk => {
  const options = probe.clickables.map(({ label }, index) => [index, label] as const);
  const state = {
    goal: cutText(goal, MAX_GOAL_CHARS),
    url: urlWithoutQuery(probe.url),
    title: cutText(probe.title, MAX_TITLE_CHARS),
    visible_text: probe.text,
    clickables: options.map((option) => option.join(': ')),
    history,
  };
  const questions = {
    goal_reached: noul(
      'Is the goal already answerable from the text of this page, with no further action?',
      'the page already contains the answer',
      'more navigation is needed',
    ),
    action_kind: actionKind(
      {
        scroll: 'scroll the page down to reveal more content',
        screenshot: 'capture the page as an image because the text is not enough to judge it',
      },
      options.length > 0 && 'click one of the listed clickable elements',
    ),
    reachable: reachable(
      'Can the goal plausibly be reached by clicking one of the listed clickable elements? Answer false if none of them serves the goal, even if one has a similar name.',
    ),
    more_below: MORE_BELOW,
    text_insufficient: noul(
      'Is the extracted text insufficient to judge this page, because the content is in an image, a canvas or a chart?',
      'the text is not enough',
      'the text is enough',
    ),
    page_relevance: PAGE_RELEVANCE,
    is_blocked: isBlocked(
      'Is this an error page, a login wall, a paywall or a captcha rather than the content itself?',
    ),
    ...whichElement(
      'Which clickable element should be clicked to advance the goal? Answer with the index shown before the label.',
      options,
    ),
  };
  return stepAsk(
    { label: 'browser_step', state, questions, signal },
    { screenshot: 'text_insufficient' },
    browserStepConfig(),
  );
};

const planStep = (decided: OvixDecision | null, { clickables, url }: PageProbe): BrowserPlan => {
  const { reason, telemetry } = readDecision(decided, clickables.length);
  const decision = decided && {
    model: decided.model,
    upstreamMs: decided.upstreamMs ?? null,
    elapsedMs: decided.elapsedMs,
  };
  const index = telemetry.elementIndex;
  if (index === null)
    return {
      kind: reason === 'goal_reached' ? 'report' : 'fallback',
      reason,
      note: NOTES[reason],
      telemetry,
      decision,
    };
  const { label, facts } = clickables[index]!;
  const unsafe = vetActivation(label, facts, url).refusal;
  if (unsafe) return { kind: 'fallback', reason: unsafe, ...refusal(index, unsafe), telemetry, decision };
  return { kind: 'click', index, reason, telemetry, decision };
};

export const decideStep = async (ovix: OvixPort | null, request: StepRequest): Promise<BrowserPlan> =>
  planStep(ovix?.isReady() && !request.signal?.aborted ? await ovix.ask(buildStepAsk(request)) : null, request.probe);
