import { type Answer, Answers } from './answers.ts';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';

/** The addresses of so many open sockets are remembered. */
const SOCKETS_MAX = 64;

type RequestChannel = 'http' | 'ping' | 'ws';

/** A request, or a frame sent on a WebSocket (method "WS"). Bodies can hold passwords: none is handed on. */
export interface SentRequest {
  at: number;
  method: string;
  url: string;
  channel: RequestChannel;
  /** Comes later, and only where the request may change something. */
  answer?: Answer;
}

/** Others only ask for something. */
export const isWrite = ({ method }: Pick<SentRequest, 'method'>): boolean =>
  !['GET', 'HEAD', 'OPTIONS'].includes(method.toUpperCase());

/** The first one of a new window, of which nothing else tells. */
export const requestOf = ({ method, url }: { method: string; url: string }): SentRequest => {
  return { at: Date.now(), method, url, channel: 'http', answer: 'taken' };
};

/** Hears what a page sends, while anybody listens. The page can neither see nor fake it. */
export class SentRequests {
  readonly #page: Session;
  readonly #answers: Answers;
  readonly #listeners = new Set<(request: SentRequest) => void>();

  constructor(page: Session) {
    this.#page = page;
    this.#answers = new Answers(page);
    const sockets = new Map<string, string>();
    const tell = (method: string, url: string, channel: RequestChannel) => {
      const request: SentRequest = { at: Date.now(), method, url, channel };
      for (const listener of this.#listeners) listener(request);
      return request;
    };
    page.on('Network.webSocketCreated', ({ requestId, url }) => {
      if (sockets.set(requestId, url).size > SOCKETS_MAX) sockets.delete(sockets.keys().next().value!);
    });
    page.on('Network.webSocketClosed', ({ requestId }) => sockets.delete(requestId));
    page.on('Network.webSocketFrameSent', ({ requestId }) => tell('WS', sockets.get(requestId) ?? '', 'ws'));
    page.on('Network.requestWillBeSent', ({ requestId, type, request: { method, url } }) => {
      if (type === 'CSPViolationReport') return;
      const request = tell(method, url, type === 'Ping' ? 'ping' : 'http');
      if (isWrite(request)) this.#answers.to(requestId, (answer) => (request.answer = answer));
    });
  }

  /** It shows another document. */
  left(): void {
    this.#answers.lose();
  }

  /** Gives a way to end it. */
  async hear(listener: (request: SentRequest) => void): Promise<() => void> {
    this.#listeners.add(listener);
    const buffers = { maxTotalBufferSize: 1_000_000, maxResourceBufferSize: 50_000, maxPostDataSize: 1 };
    await this.#page.send('Network.enable', buffers);
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size === 0) this.#page.send('Network.disable').catch(ignoreGone);
    };
  }
}
