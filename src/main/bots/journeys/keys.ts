/** One person or item has one key, however its address was written. Stored opt-outs are hashes of these: never change the rules. */
import { hash } from 'node:crypto';
import { BOT_JOURNEY_KEY_MAX } from '@halvek/shared/domain/bot/journey';
import { sanitizeOneLine } from '@halvek/shared/values';

const BARE_HOST = /^([\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+)(?::\d+)?(?:$|[/?#])/u;
const TRACKING_PARAMS =
  /^(?:utm_.*|fbclid|gclid|mc_cid|mc_eid|ref|ref_src|trk|trkinfo|originalsubdomain|lipi|miniprofileurn|si)$/is;

export const byCodeUnits = (a: string, b: string): number => (a < b ? -1 : Number(a > b));

const asHttpUrl = (text: string): URL | null => {
  if (/^https?:\/\//i.test(text)) return URL.parse(text);
  const host = /[ @]/.test(text) ? undefined : BARE_HOST.exec(text)?.[1];
  const url = host ? URL.parse(`https://${text}`) : null;
  // The parser reads the ticket "12.345" as the address 12.0.1.89.
  return /^[\d.]+$/.test(host ?? '') && url?.hostname !== host ? null : url;
};

const urlKey = ({ host, pathname, searchParams }: URL): string => {
  const kept = [...searchParams]
    .filter(([name]) => !TRACKING_PARAMS.test(name))
    .sort(([a, x], [b, y]) => byCodeUnits(a, b) || byCodeUnits(x, y));
  const query = new URLSearchParams(kept).toString();
  return host.replace(/^(?:www|m)\./, '') + pathname.toLowerCase().replace(/\/+$/, '') + (query && `?${query}`);
};

/** null for one that is empty or too long. */
export const normalizeJourneyKey = (raw: string): string | null => {
  const text = sanitizeOneLine(raw, 2048).normalize('NFKC').trim();
  const url = asHttpUrl(text);
  const key = url ? urlKey(url) : text.toLowerCase().replace(/\s+/g, ' ');
  return key && key.length <= BOT_JOURNEY_KEY_MAX ? key : null;
};

export const hashJourneyKey = (key: string): string => hash('sha256', key, 'hex');
