import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';

/** Longer ones are not read: a text in them counts as not sent. */
const BODY_MAX = 200_000;

/** Many a page asks its server about a text long before it is saved: what it looks like, whether it may be so. */
const ONLY_LOOKS =
  /preview|suggest|autocomplete|typeahead|(?<!re)search|lookup|similar|validat|check(?![a-z])|spell|grammar|onchange/i;
const ONLY_ASKS = /"query"\s*:\s*"(\\n|\s)*(query\b|\{)/;

/** As many servers refuse something with the status of a success. */
const REFUSES =
  /"errors?"\s*:\s*(\{\s*"|\[\s*[^\]\s]|"[^"]|true)|"(ok|success)"\s*:\s*false|"status"\s*:\s*"(error|fail)/;

/** Where many a site sends whoever is not signed in any more, and the text is lost. */
const isSignIn = (url: string) => {
  const { hostname, pathname } = new URL(url);
  return /\b((log|sign)[-_]?[io]n|entrar|sso)\b(?!-)/i.test(hostname + pathname);
};

/** So far, "docs.example.com" and "api.example.com" are one. */
const siteOf = (url: string) => URL.parse(url)?.hostname.split('.').slice(-2).join('.');

/** Many a page does not read the answer, whose end is then never told. */
const UNREAD_MS = 1000;

export interface SentText {
  text: string;
  /** To another site, or by a socket. While somebody types, such a request may hold a copy for a spelling check or a log. */
  mayBeCopy: boolean;
}

/** Tells of the texts that a page or frame has sent, once its server has taken them. Listens from `start` to `stop`. */
export const sentTexts = (frame: Session, onSent: (sent: SentText) => void) => {
  const asked = new Map<string, SentText>();
  const take = (requestId: string) => {
    const sent = asked.get(requestId);
    asked.delete(requestId);
    return sent;
  };
  frame.on('Network.requestWillBeSent', ({ requestId, request, documentURL, redirectResponse }) => {
    const { method, url, postData: text } = request;
    const before = take(requestId);
    if (before && redirectResponse && !isSignIn(url)) onSent(before);
    if (!text || method === 'GET' || ONLY_LOOKS.test(URL.parse(url)?.pathname ?? '') || ONLY_ASKS.test(text)) return;
    asked.set(requestId, { text, mayBeCopy: siteOf(url) !== siteOf(documentURL) });
  });
  const settle = async (requestId: string) => {
    const sent = take(requestId);
    if (!sent) return;
    const answer = await frame.send('Network.getResponseBody', { requestId }).catch(() => {}); // unread, or too long for a refusal
    if (!answer || !REFUSES.test(answer.body)) onSent(sent);
  };
  const answered = new Set<string>();
  frame.on('Network.responseReceived', ({ requestId, response }) => {
    if (response.status >= 400) take(requestId);
    if (!asked.has(requestId)) return;
    answered.add(requestId);
    setTimeout(() => {
      answered.delete(requestId);
      void settle(requestId);
    }, UNREAD_MS).unref();
  });
  frame.on('Network.loadingFinished', ({ requestId }) => void settle(requestId));
  // One that was answered has only lost its reader.
  frame.on(
    'Network.loadingFailed',
    ({ requestId }) => void (answered.has(requestId) ? settle(requestId) : take(requestId)),
  );
  frame.on('Network.webSocketFrameSent', ({ response }) => {
    if (response.opcode === 1) onSent({ text: response.payloadData, mayBeCopy: true });
  });
  const buffers = { maxTotalBufferSize: 1_000_000, maxResourceBufferSize: 50_000, maxPostDataSize: BODY_MAX };
  return {
    start: () => void frame.send('Network.enable', buffers).catch(ignoreGone),
    stop: () => {
      asked.clear();
      frame.send('Network.disable').catch(ignoreGone);
    },
  };
};
