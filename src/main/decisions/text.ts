/** Texts that a model or a person wrote, made safe to send to the decision engine and cut to size. */
import { cutText } from '@halvek/shared/values';
import { peerText } from '../common/untrustedText.ts';
import { redactOvixText } from '../ovix/redact.ts';

/** In characters. */
export const MAESTRO_CAPS = {
  title: 200,
  description: 1200,
  taskType: 80,
  agentName: 120,
  agentDescription: 200,
  modelBestFor: 320,
  summary: 2000, // and as many bytes
  needsDecision: 800,
  acceptanceItem: 300,
};
export const MAESTRO_ACCEPTANCE_CAP = 6;

const LONGEST_SECRET = 256;

/** Where to cut, at `limit` or before the word that stands there: the port knows no secret by its first half. */
const cutPoint = (text: string, limit: number): number => {
  let start = limit;
  while (start >= 0 && limit - start <= LONGEST_SECRET && /[!-~]/.test(text.charAt(start))) start--;
  return start < 0 || limit - start > LONGEST_SECRET ? limit : start;
};

/** Scrubbed first and cut then. */
export const maestroText = (text: string, limit: number): string => {
  const whole = peerText(redactOvixText(text), Infinity);
  return peerText(whole, cutPoint(whole, limit));
};

/** As `maestroText`, for a text that becomes part of a longer one. */
export const shortened = (text: string, limit: number): string => {
  const whole = redactOvixText(text);
  return whole.length > limit ? `${cutText(whole, cutPoint(whole, limit))}…` : whole;
};

/** Only real criteria, the first ones. */
export const maestroAcceptance = (items: unknown): string[] =>
  (Array.isArray(items) ? items : [])
    .filter((item) => typeof item === 'string')
    .map((item) => maestroText(item, MAESTRO_CAPS.acceptanceItem).trim())
    .filter(Boolean)
    .slice(0, MAESTRO_ACCEPTANCE_CAP);

/** In UTF-8, as the limits of the service count. */
export const byteLength = (value: unknown): number =>
  Buffer.byteLength(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));

export const clampBytes = (text: string, limit: number): string => {
  let cut = text;
  while (byteLength(cut) > limit) cut = cut.slice(0, -8);
  return cut.slice(0, cutPoint(text, cut.length));
};
