import { cutText } from '@halvek/shared/values';
import { defangFence, peerText } from '../../common/untrustedText.ts';
import { HARNESS_FENCE, HARNESS_UPDATE_TAG } from '../harness/block.ts';

export const JOURNEY_FENCE = 'journey_memory';

export const defangAll = (text: string): string =>
  [JOURNEY_FENCE, HARNESS_FENCE, HARNESS_UPDATE_TAG].reduce(defangFence, text);

/** All that a bot, a web page or the person has written goes through here on its way to a model. */
export const quote = (text: string, max: number): string => {
  const line = text.replace(/[\r\n\u2028\u2029]+/g, ' ');
  return defangAll(peerText(line.length > max ? `${cutText(line, max)}…` : line));
};

/** To the second. */
export const iso = (ms: number): string => new Date(ms).toISOString().replace(/\.\d+Z$/, 'Z');
