import { SCROLL_DELTA, stepConfig } from '../../../browser/pilot/frame.ts';
import { DomainError } from '../../../common/domainError.ts';
import { numberFromEnv } from '../../../ovix/envBars.ts';
import type { OvixPort } from '../../../ovix/port.ts';
import { WebSessionError } from '../../../state/core/errors.ts';
import { webStateToken } from '../../elementWindows.ts';
import type { WebListing } from '../../toolPort.ts';
import { elementsResult, type WebCall } from '../caller.ts';
import { safeWebMessage } from '../fence.ts';
import { buildWebStepAsk, offerableIn, planWebStep, webOptionText } from './plan.ts';

const WEB_STEP_MAX_STEPS = 10;
const WEB_STEP_MAX_UNCHANGED = 2;

/** A link that only loads the same page anew leads nowhere, though the token is another one. */
const looks = ({ finalUrl, elements }: WebListing) => webStateToken(finalUrl, elements);

interface StepAsk {
  accountId: string;
  goal: string;
  url?: string | undefined;
  maxSteps?: number | undefined;
}

/** Clicks and scrolls towards a goal while the decision service is sure, through the same checks as a bot's own acts. */
export const runWebStepLoop = async (
  decisions: () => OvixPort | null,
  { port, caller, signal }: WebCall,
  { accountId, goal, url, maxSteps }: StepAsk,
) => {
  const config = stepConfig('EVU_OVIX_WEB_', 'EVU_OVIX_WEB_DEADLINE_MS');
  const ceiling = maxSteps ?? numberFromEnv('EVU_OVIX_WEB_MAX_STEPS', 4, 1, WEB_STEP_MAX_STEPS);
  const steps: { action: 'click' | 'scroll'; index: number | null; changed: boolean }[] = [];
  const history: string[] = [];
  let page = await port.elements(caller, { accountId, url });

  const stop = (stoppedBecause: string, note?: string) => ({
    ...(steps.length > 0
      ? elementsResult(
          'stepped',
          page,
          'Look at the page above and judge whether the goal actually moved. Carry on with another web_page_step, or with web_page_act when the next move is typing or sending.',
        )
      : elementsResult(
          'elements',
          page,
          'Halvek Evu could not decide a step with enough confidence, so it did nothing and the page above is untouched — exactly what web_page_elements returns. Pick a number yourself and use web_page_act.',
        )),
    ...(note && { note }),
    steps,
    stepCount: steps.length,
    stoppedBecause,
  });

  for (let unchanged = 0; steps.length < ceiling;) {
    if (!page.actionsAllowed) return stop('not_allowed');
    const [ovix, offered] = [decisions(), offerableIn(page)];
    // A turn that was stopped gets no decision, and so no further click.
    const isAsked = ovix?.isReady() && !signal.aborted;
    const decision = isAsked
      ? await ovix!.ask({ ...buildWebStepAsk(goal, page, offered, history, config), signal })
      : null;
    const { kind, reason, element, note, telemetry } = planWebStep(decision, page, offered);
    if (process.env.EVU_OVIX_DEBUG === '1') {
      const times = `upstreamMs=${decision?.upstreamMs ?? '-'} elapsedMs=${decision?.elapsedMs ?? '-'}`;
      console.log(
        `[ovix:web_page_step] ${new Date().toISOString()} ${kind}/${reason} ${JSON.stringify(telemetry)} ${times}`,
      );
    }
    if (kind !== 'click' && kind !== 'scroll') return stop(reason, note);

    const { stateToken } = page;
    const before = looks(page);
    try {
      page = await port.act(caller, {
        accountId,
        stateToken,
        action: kind,
        index: element?.index,
        deltaY: SCROLL_DELTA,
      });
    } catch (error) {
      if (steps.length === 0) throw error;
      const code = error instanceof DomainError ? error.code : 'unknown';
      const next = (error instanceof WebSessionError && error.next) || '';
      // Some refusals come after the click.
      return stop(
        'act_refused',
        `Halvek Evu took ${steps.length} step(s) towards the goal, and the next one failed (${code}): ${safeWebMessage((error as Error).message)} ${next} The page below is from before that step: read it again, and decide from what it is now.`,
      );
    }
    const changed = looks(page) !== before;
    steps.push({ action: kind, index: element?.index ?? null, changed });
    const done = element ? `clicked ${element.index} (${webOptionText(element)})` : 'scrolled down';
    history.push(`${steps.length}. ${done} — the page ${changed ? 'changed' : 'did NOT change'}`);
    unchanged = changed ? 0 : unchanged + 1;
    if (unchanged === WEB_STEP_MAX_UNCHANGED) {
      return stop(
        'stuck',
        `The last ${unchanged} actions left the page exactly as it was, so Halvek Evu stopped rather than keep pressing. Either the site wants something else first, or what you are after is not reachable this way — look at the page below and decide, and consider telling the user what you are stuck on.`,
      );
    }
  }
  return stop('max_steps');
};
