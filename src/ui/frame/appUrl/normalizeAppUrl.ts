import { parseTypedUrl } from '@halvek/shared/values';

/** "localhost:3000" gives "http://localhost:3000/"; null for what is no web address. */
export const normalizeAppUrl = (raw: string): string | null => {
  const url = parseTypedUrl(raw, 'http');
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
};
