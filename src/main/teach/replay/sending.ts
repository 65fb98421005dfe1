/** Whether a page sends what it sent while teaching. */
import type { TeachRequest } from '@halvek/shared/domain/teach/step';
import type { WebPageScan } from '../../web/browser/scan.ts';
import type { Answer } from '../../../runtime/answers.ts';
import type { SentRequest } from '../../../runtime/sentRequests.ts';
import { fitsPattern } from '../recorder/pages.ts';
import { HandBack } from './result.ts';

/** A busy page sends it later than while teaching, and many a page sends it once more after a refusal. */
const LATE_MS = 3000;
const ANSWER_MAX_MS = 30_000;

const ADVICE =
  'Read the page with web_page_elements and mend what it does not accept, or ask the user. Press there once more only if the page shows that it was not done.';

export type Sending = 'awaited' | 'done' | 'unsent' | 'refused' | 'unanswered';

/** What has become of it, so many ms after the press. */
export const sendingOf = (taught: TeachRequest, heard: readonly SentRequest[], ms: number): Sending => {
  const isSame = ({ method, url }: SentRequest) => method === taught.method && fitsPattern(taught.url, url);
  const answers = heard.filter(isSame).map(({ answer }) => answer);
  const isTaken = (answer?: Answer) =>
    answer === 'lost' || answer === 'ledOn' || (answer === 'taken' && !taught.leadsOn);
  if (answers.some(isTaken)) return 'done';
  if (answers.includes(undefined)) return ms < ANSWER_MAX_MS ? 'awaited' : 'unanswered';
  if (ms < taught.afterMs + LATE_MS) return 'awaited';
  return answers.length > 0 ? 'refused' : 'unsent';
};

export const notSent = (
  sending: Exclude<Sending, 'awaited' | 'done'>,
  { refused, elements }: Pick<WebPageScan, 'refused' | 'elements'>,
): HandBack => {
  const fields = refused.map(({ index, isMissing }) => {
    return ` The browser does not accept «${elements[index]!.name}»${isMissing ? ': it is required' : ''}.`;
  });
  const message = {
    unsent: `The press has sent nothing, as it did while teaching.${fields.join('')}`,
    refused: 'The press has sent what it should, and the site has refused it.',
    unanswered: 'The press has sent what it should, but the site has not answered yet.',
  }[sending];
  return new HandBack('refused', { message, advice: ADVICE });
};
