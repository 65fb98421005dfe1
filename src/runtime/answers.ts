import type { Session } from './connection.ts';

/** As many servers refuse something with the status of a success. */
const REFUSES =
  /"errors?"\s*:\s*(\{\s*"|\[\s*[^\]\s]|"[^"]|true)|"(ok|success)"\s*:\s*false|"status"\s*:\s*"(error|fail)/;

/** Where many a site sends whoever is not signed in any more, and what was sent is lost. */
const isSignIn = (url: string) => {
  const { hostname, pathname } = new URL(url);
  return /\b((log|sign)[-_]?[io]n|entrar|sso)\b(?!-)/i.test(hostname + pathname);
};

/** Many a page does not read the answer, whose end is then never told. */
const UNREAD_MS = 1000;

/** `ledOn`: to another page, as after many a form that was taken. `lost`: the page has gone before any came. */
export type Answer = 'taken' | 'ledOn' | 'refused' | 'lost';

/** How servers answer what a page or frame sends. Make it before you listen for the requests yourself. */
export class Answers {
  readonly #asked = new Map<string, (answer: Answer) => void>();

  constructor(frame: Session) {
    const tell = (requestId: string, answer: Answer) => {
      this.#asked.get(requestId)?.(answer);
      this.#asked.delete(requestId);
    };
    const read = async (requestId: string) => {
      const listener = this.#asked.get(requestId);
      if (!listener) return;
      this.#asked.delete(requestId);
      const answer = await frame.send('Network.getResponseBody', { requestId }).catch(() => {}); // unread, or too long for a refusal
      listener(answer && REFUSES.test(answer.body) ? 'refused' : 'taken');
    };
    frame.on('Network.requestWillBeSent', ({ requestId, request, redirectResponse }) => {
      if (redirectResponse) tell(requestId, isSignIn(request.url) ? 'refused' : 'ledOn');
    });
    const answered = new Set<string>();
    frame.on('Network.responseReceived', ({ requestId, type, response }) => {
      if (response.status >= 400) tell(requestId, 'refused');
      else if (type === 'Document' && response.mimeType === 'text/html') tell(requestId, 'taken'); // it may hold any words
      if (!this.#asked.has(requestId)) return;
      answered.add(requestId);
      setTimeout(() => {
        answered.delete(requestId);
        void read(requestId);
      }, UNREAD_MS).unref();
    });
    frame.on('detached', () => this.lose());
    frame.on('Network.loadingFinished', ({ requestId }) => void read(requestId));
    // One that was answered has only lost its reader.
    frame.on('Network.loadingFailed', ({ requestId, canceled }) => {
      if (answered.has(requestId)) void read(requestId);
      else tell(requestId, canceled ? 'lost' : 'refused');
    });
  }

  /** Call it as the request leaves. */
  to(requestId: string, listener: (answer: Answer) => void): void {
    this.#asked.set(requestId, listener);
  }

  /** The page has gone: of what it has sent, no answer is told any more. */
  lose(): void {
    for (const listener of this.#asked.values()) listener('lost');
    this.#asked.clear();
  }

  forget(): void {
    this.#asked.clear();
  }
}
