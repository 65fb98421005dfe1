import { Answers } from './answers.ts';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';

/** Longer ones are not read: a text in them counts as not sent. */
const BODY_MAX = 200_000;

/** Many a page asks its server about a text long before it is saved: what it looks like, whether it may be so. */
const ONLY_LOOKS =
  /preview|suggest|autocomplete|typeahead|(?<!re)search|lookup|similar|validat|check(?![a-z])|spell|grammar|onchange/i;
const ONLY_ASKS = /"query"\s*:\s*"(\\n|\s)*(query\b|\{)/;

/** So far, "docs.example.com" and "api.example.com" are one. */
const siteOf = (url: string) => URL.parse(url)?.hostname.split('.').slice(-2).join('.');

export interface SentText {
  text: string;
  /** To another site, or by a socket. While somebody types, such a request may hold a copy for a spelling check or a log. */
  mayBeCopy: boolean;
}

/** Tells of the texts that a page or frame has sent, once its server has taken them. Listens from `start` to `stop`. */
export const sentTexts = (frame: Session, onSent: (sent: SentText) => void) => {
  const answers = new Answers(frame);
  frame.on('Network.requestWillBeSent', ({ requestId, request, documentURL }) => {
    const { method, url, postData: text } = request;
    if (!text || method === 'GET' || ONLY_LOOKS.test(URL.parse(url)?.pathname ?? '') || ONLY_ASKS.test(text)) return;
    const sent = { text, mayBeCopy: siteOf(url) !== siteOf(documentURL) };
    answers.to(requestId, (answer) => (answer === 'taken' || answer === 'ledOn') && onSent(sent));
  });
  frame.on('Network.webSocketFrameSent', ({ response }) => {
    if (response.opcode === 1) onSent({ text: response.payloadData, mayBeCopy: true });
  });
  const buffers = { maxTotalBufferSize: 1_000_000, maxResourceBufferSize: 50_000, maxPostDataSize: BODY_MAX };
  return {
    start: () => void frame.send('Network.enable', buffers).catch(ignoreGone),
    stop: () => {
      answers.forget();
      frame.send('Network.disable').catch(ignoreGone);
    },
  };
};
