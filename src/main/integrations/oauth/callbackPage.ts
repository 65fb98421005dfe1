import { escapeHtml } from '../../common/escapeHtml.ts';
import { currentLanguage } from '../../common/sentences.ts';
import { say } from '../texts.ts';
import type { AuthRequest } from './relay.ts';

/** What the person's browser shows when it comes back from the provider. */
export const callbackPage = ({ status, evuHost: host, user, message }: AuthRequest, provider: string): string => {
  const isDone = status === 'completed';
  const title = say(isDone ? 'received' : 'notCompleted');
  const text = isDone ? say('receivedFrom', { host, provider, asUser: user ? say('asUser', { user }) : '' }) : message;
  return `<!doctype html>
<html lang="${currentLanguage()}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; background: #0b0d0c; color: #dfe5e1; font: 14px/1.5 system-ui }
  main { max-width: 420px; padding: 24px 32px; border: 1px solid #2a302d; border-radius: 12px; text-align: center }
  h1 { color: ${isDone ? '#f2b24b' : '#f47c6b'}; font-size: 12px; letter-spacing: 0.16em; text-transform: uppercase }
</style>
<main><h1>${title}</h1><p>${escapeHtml(text)}</p></main>
</html>`;
};
