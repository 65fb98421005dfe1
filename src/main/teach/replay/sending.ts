/** Whether a page sends what it sent while teaching. */
import type { TeachRequest } from '@halvek/shared/domain/teach/step';
import type { WebPageScan } from '../../web/browser/scan.ts';
import { isWrite, type SentRequest } from '../../../runtime/sentRequests.ts';
import { fitsPattern, isSameTeachSite } from '../recorder/pages.ts';
import { HandBack } from './result.ts';

/** A busy page sends it later than while teaching, and many a page sends it once more after a refusal. */
const LATE_MS = 3000;
const ANSWER_MAX_MS = 30_000;

const ADVICE =
  'Read the page with web_page_elements and mend what it does not accept, or ask the user. Press there once more only if the page shows that it was not done.';

type Sending = 'awaited' | 'done' | 'unsent' | 'refused' | 'unclear';

/** What has become of it, so many ms after the press. */
export const sendingOf = (taught: TeachRequest, heard: readonly SentRequest[], ms: number): Sending => {
  const writes = heard.filter((one) => one.channel === 'http' && isWrite(one) && isSameTeachSite(one.url, taught.url));
  const answers = writes.filter(({ url }) => fitsPattern(taught.url, url)).map(({ answer }) => answer);
  if (answers.some((one) => one === 'lost' || one === 'ledOn' || (one === 'taken' && !taught.leadsOn))) return 'done';
  if (ms < (answers.includes(undefined) ? ANSWER_MAX_MS : taught.afterMs + LATE_MS)) return 'awaited';
  if (writes.length === 0) return 'unsent';
  return answers.at(-1) === 'refused' ? 'refused' : 'unclear';
};

/** `at`: the position of the press. */
export const notSent = (sending: Sending, { refused, fields, elements }: WebPageScan, at: number): HandBack => {
  // Many a page notes the press all the same. And many a one empties what it has saved, which its browser then misses.
  const isKeptBack = refused.some((it) => !it.isMissing && fields.some(({ index, by }) => by && index === it.index));
  if (sending === 'unclear' && !isKeptBack) {
    const message = 'Since the press, the page has sent something, but not all went as it did while teaching.';
    const advice = `The press does NOT count as still to do: look first. ${ADVICE}`;
    return new HandBack('refused', { message, advice, resumeAt: at + 1 });
  }
  const reasons = refused.map(({ index, isMissing }) => {
    return ` The browser does not accept «${elements[index]!.name}»${isMissing ? ': it is required' : ''}.`;
  });
  const what = sending === 'refused' ? 'what it should, and the site has refused it.' : `nothing.${reasons.join('')}`;
  return new HandBack('refused', { message: `The press has sent ${what}`, advice: ADVICE });
};
