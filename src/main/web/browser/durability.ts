import type { WebSessionDurability } from '@halvek/shared/domain/web/account';

/** Whether a login at this site outlives the app. Nobody knows which cookie is the login, so any lasting one counts. */
export const durabilityOf = (cookies: { domain: string; session: boolean }[], site: string): WebSessionDurability => {
  const host = `.${new URL(site).hostname}`;
  const reaching = cookies.filter(({ domain }) => host.endsWith(`.${domain.replace(/^\./, '').toLowerCase()}`));
  if (reaching.length === 0) return 'unknown';
  return reaching.every(({ session }) => session) ? 'session-only' : 'durable';
};
