import { MAX_WEB_URL } from '@halvek/shared/domain/web/account';
import { MAX_WEB_PROBE_TEXT, MAX_WEB_PROBE_TITLE } from '@halvek/shared/domain/web/page';
import { cutText } from '@halvek/shared/values';
import type { View } from '../../../runtime/view.ts';
import { atMost } from '../../common/atMost.ts';
import { WEB_ELEMENTS_WORLD } from './scripts.ts';
import { type Limits, settleAndSample, stillLoads } from './settle.ts';

/** The browser's own, in the place of one that did not load. */
export const isErrorPage = (url: string): boolean => url.startsWith('chrome-error:');

/** Loads a page in a view that nobody sees, and gives its text. Nothing is clicked or typed there. */
export const readHidden = async (view: View, url: string, limits: Limits, signal: AbortSignal) => {
  // One picture that never comes keeps a page loading. While no document is there, scripts wait by themselves.
  await atMost(limits.probeTimeoutMs / 2, view.load(url));
  const page = await settleAndSample((script) => view.run(script, WEB_ELEMENTS_WORLD), limits, signal);
  if (isErrorPage(page.url)) throw new Error('the page it led to did not load');
  return {
    finalUrl: cutText(page.url, MAX_WEB_URL),
    title: cutText(page.title, MAX_WEB_PROBE_TITLE),
    text: cutText(page.text, MAX_WEB_PROBE_TEXT),
    truncated: page.text.length > MAX_WEB_PROBE_TEXT,
    stillLoads: stillLoads(page),
  };
};
