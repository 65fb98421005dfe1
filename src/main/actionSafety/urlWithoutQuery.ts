import { stripUrlUserinfo } from '../ovix/urls.ts';

/** For logs and decisions: the rest of an address may hold anything. */
export const urlWithoutQuery = (url: string): string => {
  const parsed = URL.parse(url);
  if (!parsed) return stripUrlUserinfo(url).replace(/[?#].*/s, '');
  return Object.assign(parsed, { username: '', password: '', search: '', hash: '' }).href;
};
