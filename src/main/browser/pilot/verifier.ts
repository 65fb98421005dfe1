/** Asks whether a step of a plan has landed. */
import { cutText } from '@halvek/shared/values';
import { urlWithoutQuery } from '../../actionSafety/urlWithoutQuery.ts';
import { type OvixAsk, ovixNoul, type OvixPort } from '../../ovix/port.ts';
import type { PageProbe } from '../page/contract.ts';
import type { BrowserPlan } from './contract.ts';
import { askSettings, MAX_GOAL_CHARS, MAX_TITLE_CHARS, noul, PAGE_RELEVANCE_RUBRIC } from './frame.ts';
import type { PlanStep } from './planner.ts';
import { browserStepConfig } from './step.ts';

export type Verdict = 'satisfied' | 'progressing' | 'stuck' | 'blocked' | 'unknown';
export type Recovery = 'advance' | 'retry_same_step' | 'escalate' | 'abort';

export interface Attempt {
  step: PlanStep;
  before: PageProbe;
  after: PageProbe;
  plan: BrowserPlan;
  attempt: number;
  maxAttempts: number;
}
export interface Verification {
  verdict: Verdict;
  recovery: Recovery;
  note: string | null;
  upstreamMs: number | null;
}

const UNVERIFIED: Verification = { verdict: 'unknown', recovery: 'advance', note: null, upstreamMs: null };

/** The first question that is answered with yes decides. */
const VERDICTS = [
  {
    question: 'blocked',
    verdict: 'blocked',
    note: 'The page appears blocked by an error, login wall, paywall or captcha.',
  },
  { question: 'satisfied', verdict: 'satisfied', note: 'The step success criterion is visible on the page.' },
  {
    question: 'progressed',
    verdict: 'progressing',
    note: 'The page moved towards the step goal, but the success criterion is not met.',
  },
  { question: 'stuck', verdict: 'stuck', note: 'The page did not progress towards the step goal.' },
] as const;

const recoveryFor = (verdict: Verdict, mayRetry: boolean): Recovery => {
  if (mayRetry && (verdict === 'progressing' || verdict === 'stuck')) return 'retry_same_step';
  return verdict === 'blocked' || verdict === 'stuck' ? 'escalate' : 'advance';
};

const buildStepVerifyAsk = ({ step, before, after, plan, attempt, maxAttempts }: Attempt): OvixAsk => {
  const config = browserStepConfig();
  const place = ({ url, title }: PageProbe) => ({ url: urlWithoutQuery(url), title: cutText(title, MAX_TITLE_CHARS) });
  return {
    label: 'browser_step_verify',
    questions: {
      satisfied: noul(
        'Is the step success criterion observable on this page now?',
        'the criterion is visible now',
        'the criterion is not visible now',
      ),
      progressed: noul(
        'Did this attempt move the page towards the step goal without satisfying it?',
        'the page moved towards the goal',
        'the page did not move towards the goal',
      ),
      stuck: noul(
        'Did the page fail to change towards the step goal or change away from it?',
        'the page is stuck',
        'the page is not stuck',
      ),
      blocked: noul(
        'Is this page blocked by an error, login wall, paywall or captcha?',
        'the page is blocked',
        'the page is usable content',
      ),
      relevance: {
        type: 'score',
        instructions: 'How much of the step goal does this page answer?',
        criteria: PAGE_RELEVANCE_RUBRIC,
      },
    },
    state: {
      goal: cutText(step.successCriterion, MAX_GOAL_CHARS),
      intent: cutText(step.intent, 200),
      before: place(before),
      after: {
        ...place(after),
        visible_text: after.text,
        clickables: after.clickables.map(({ label }) => label),
      },
      attempt,
      max_attempts: maxAttempts,
      plan_kind: plan.kind,
      plan_reason: plan.reason,
    },
    gates: {
      satisfied: { minNoul: config.tauGoal },
      progressed: { minNoul: config.tauChoice },
      stuck: { minNoul: config.tauChoice },
      blocked: { minNoul: config.tauBlocked },
    },
    ...askSettings(config),
  };
};

export const verify = async (ovix: OvixPort | null, input: Attempt): Promise<Verification> => {
  const decision = (await ovix?.ask(buildStepVerifyAsk(input))) ?? null;
  const found = VERDICTS.find(({ question }) => ovixNoul(decision, question) !== null);
  if (!found) return UNVERIFIED;
  const { verdict, note } = found;
  return {
    verdict,
    note,
    recovery: recoveryFor(verdict, input.attempt < input.maxAttempts),
    upstreamMs: decision?.upstreamMs ?? null,
  };
};
