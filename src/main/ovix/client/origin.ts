import { normalizeOvixBaseUrl } from '../protocol.ts';

/** An answer is an instruction: it decides what is clicked on a page. So it must come from the authentic service. */
export const isAllowedOrigin = (baseUrl: string, allowInsecure: boolean): boolean =>
  allowInsecure || /^https:\/\//i.test(normalizeOvixBaseUrl(baseUrl));

/** For the log: without login and path. */
export const originOf = (baseUrl: string): string => {
  const url = URL.parse(baseUrl);
  return url ? `${url.protocol}//${url.host}` : '<unparseable>';
};
