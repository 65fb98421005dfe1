import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';
import type { Downloads } from './downloads.ts';
import { type LoadFailure, loadFailure } from './loadFailure.ts';
import { fromView, isLocal, localPattern, readLocal } from './localFiles.ts';
import type { PageQuestions } from './pageQuestions.ts';
import { nothing } from './uiServer.ts';
import type { Navigation } from './view.ts';

/** No page is ever loaded from here: on the way to it, a page tells whether it holds unsaved text. */
export const LEAVES = 'http://leave.invalid/';

/** So long what a link has brought waits for the person's answer: many a link works only once, and many a server waits no longer. */
const HELD_MS = 30_000;

interface Parts {
  page: Session;
  pageId: string;
  downloads: Downloads;
  questions: PageQuestions;
  mayLeave: () => Promise<boolean>;
  /** Follows the page's last link anew once the person agrees. */
  followAfter: (answer: Promise<boolean>) => void;
  /** Whether what lies over the window may come: a program that a redirect starts, or the dialog to sign in. */
  mayOpenDialogs: () => boolean;
  failed: (failure: LoadFailure) => void;
}

const leadsToProgram = ({ request, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent): boolean => {
  const location = responseHeaders.find(({ name }) => name.toLowerCase() === 'location')?.value;
  const protocol = location && URL.parse(location, request.url)?.protocol;
  return Boolean(protocol) && !/^https?:$/.test(protocol!);
};

/** Whether the browser would open its dialog for a name and a password. Many a site answers 401 with a page of its own. */
const asksToSignIn = ({ responseStatusCode, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent): boolean =>
  responseStatusCode === 401 &&
  responseHeaders.some(
    ({ name, value }) =>
      name.toLowerCase() === 'www-authenticate' && /(^|,)\s*(basic|digest|ntlm|negotiate)\b/i.test(value),
  );

/** Other types are saved as files, as "application/vnd.openxmlformats…" is. Without any, it is mostly a page. */
const SHOWN = /^($|text\/(?!csv|calendar|vcard)|image|audio|video|application\/(pdf|json|((xhtml|rss|atom)\+)?xml))/i;

/** Whether the browser shows what has come in place of the page, and does not save it as a file. */
const bringsPage = ({ responseStatusCode, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent): boolean => {
  const header = (name: string) => responseHeaders.find((one) => one.name.toLowerCase() === name)?.value ?? '';
  const isFile = /^attachment/i.test(header('content-disposition')) || !SHOWN.test(header('content-type'));
  return !/^(20[45]|3..)$/.test(String(responseStatusCode)) && !isFile;
};

/** Which documents a page and its frames get, and which files of this computer. */
export class PageRequests {
  /** The page waits for the answer of its next site, and answers nothing itself until then. */
  isOnItsWay = false;
  /** The page is being left with a text of the person's that would not come back with it. */
  costsText = false;
  readonly #parts: Parts;
  /** Where the app has sent the page last. */
  #sentTo = '';
  /** The page is being loaded anew: the browser would send the form that led to it again without a word. */
  #repeats = false;
  /** What in the page leads on. */
  #cause: Protocol.Page.ClientNavigationReason | undefined;
  #keepsText = false;
  /** The page has come of a form whose request we have not heard of: a service worker has sent it. */
  #isWorkersForm = false;
  /** So may the next one. */
  #isNextWorkersForm = false;
  #document = '';
  #next = '';
  /** The document whose server wants the person to sign in, while they cannot be asked. */
  #unasked: string | undefined;
  /** The windows that have opened one another. */
  #related = new Set<PageRequests>([this]);
  /** The local file of each document. It is learnt as the page begins, which can call itself anything afterwards. */
  readonly #files = new Map<string, string>();

  constructor(parts: Parts) {
    this.#parts = parts;
    parts.page.on('detached', () => this.#related.delete(this));
  }

  sentTo(address: string): void {
    this.#sentTo = URL.parse(address)?.href.replace(/#.*/s, '') ?? address;
  }

  /** A page of this computer may lead to those beside it also in a new window. */
  openedBy(opener: PageRequests, hasOpener: boolean): void {
    const file = opener.#files.get(opener.#document);
    if (file) this.#files.set(this.#document, file);
    if (hasOpener) this.#related = opener.#related.add(this);
  }

  /** `first` hands on the first document of a new window, for which the browser asks by a session of its own. */
  watch(
    allowNavigation: (navigation: Navigation) => boolean,
    first?: (decide: (paused: Protocol.Fetch.RequestPausedEvent, by: Session) => void) => void,
  ): Promise<unknown> {
    const { page, pageId, questions } = this.#parts;
    page.on('Page.frameRequestedNavigation', ({ frameId, reason, disposition }) => {
      if (frameId !== pageId) return;
      this.#cause = disposition === 'currentTab' ? reason : undefined;
      this.costsText = false;
    });
    page.on('Page.frameStartedNavigating', ({ frameId, loaderId, navigationType: type }) => {
      if (frameId !== pageId || /sameDocument$/i.test(type)) return;
      questions.decide(false); // about an earlier way out, which this one replaces
      this.isOnItsWay = true;
      this.#repeats = /^re(load|storeWithPost)/i.test(type);
      this.#isNextWorkersForm = this.#repeats ? this.#isWorkersForm : this.#cause === 'formSubmissionPost';
      this.#keepsText = this.costsText && /^(anchorClick|formSubmissionGet)$/.test(this.#cause ?? '');
      this.#cause = undefined;
      this.#next = loaderId;
    });
    page.on('Page.frameNavigated', ({ frame, type }) => {
      if (frame.id !== pageId) return;
      this.isOnItsWay = false;
      this.#isWorkersForm = this.#isNextWorkersForm;
      this.#document = frame.loaderId;
      if (type !== 'BackForwardCacheRestore' && isLocal(frame.url)) this.#files.set(frame.loaderId, frame.url);
    });
    page.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === pageId) this.isOnItsWay = false;
    });
    const decide = (paused: Protocol.Fetch.RequestPausedEvent, by: Session) =>
      void this.#decide(paused, allowNavigation, by).catch(ignoreGone);
    page.on('Fetch.requestPaused', (paused) => decide(paused, page));
    first?.(decide);
    return page.send('Fetch.enable', {
      patterns: [
        { resourceType: 'Document' },
        { resourceType: 'Document', requestStage: 'Response' }, // tells of failures
        { urlPattern: localPattern },
      ],
    });
  }

  async #decide(
    paused: Protocol.Fetch.RequestPausedEvent,
    allowNavigation: (navigation: Navigation) => boolean,
    session: Session,
  ): Promise<unknown> {
    const { pageId, downloads, questions, followAfter, mayOpenDialogs, failed } = this.#parts;
    const { requestId, request, frameId, resourceType, redirectedRequestId } = paused;
    const { responseErrorReason: reason, responseStatusCode: status } = paused;
    // The page's own session hears of the response anyway.
    const andThen = status === undefined && session !== this.#parts.page && { interceptResponse: true };
    const goOn = () => session.send('Fetch.continueRequest', { requestId, ...andThen });
    const failure = reason && loadFailure(fromView(request.url), reason);
    if (failure) failed(failure);
    if (status !== undefined) downloads.answered(frameId, request.url);
    else if (!redirectedRequestId) downloads.asked(frameId);

    const mainFrame = frameId === pageId;
    // The page stays as it was; but a frame without an error page would keep its page loading for ever.
    const errorReason = mainFrame ? 'Aborted' : 'BlockedByClient';
    const refuse = () => session.send('Fetch.failRequest', { requestId, errorReason });
    if (leadsToProgram(paused) && !mayOpenDialogs()) return refuse();
    if (mainFrame && asksToSignIn(paused) && !mayOpenDialogs()) return this.#withoutSignIn(paused, session);
    if (reason || status !== undefined) {
      if (!mainFrame || !this.#keepsText || !(reason ? failure : bringsPage(paused))) return goOn();
      const answer = this.#mayLeave();
      const mayGo = await Promise.race([answer, wait(HELD_MS, undefined, { ref: false })]);
      if (mayGo) return goOn();
      if (mayGo === undefined) followAfter(answer);
      return refuse();
    }
    if (request.url === LEAVES || request.url === nothing) return refuse();
    // A frame can name the address that we went back to, which the page itself may have put into the history.
    const isOurs = mainFrame && request.url === this.#sentTo;
    const by = redirectedRequestId ? 'redirect' : isOurs ? 'app' : 'page';
    const isDocument = resourceType === 'Document';
    if (isDocument && mainFrame) this.#isNextWorkersForm = false;
    const sendsAgain = isDocument && mainFrame && this.#repeats && by !== 'redirect' && request.method !== 'GET';
    const objects = isDocument && mainFrame && questions.takeObjection();
    const opensWindow = session !== this.#parts.page;
    const { url, method } = request;
    if (isDocument && !allowNavigation({ url, method, mainFrame, opensWindow, by })) return refuse();
    if (objects && !(await this.#mayLeave())) return refuse();
    if (sendsAgain && !(await questions.mayGo('resend', fromView(request.url)))) return refuse();
    if (!isLocal(request.url)) return goOn();
    const asker = this.#files.get(this.#document);
    const isAsked = isOurs && isDocument;
    if (!isAsked && asker === undefined) return refuse();
    // Whoever has hold of this window could read there what is of their own site.
    const type = isDocument && (!mainFrame || this.#related.size > 1) ? 'Frame' : resourceType;
    return this.#giveFile(session, requestId, request.url, type, isAsked ? undefined : asker);
  }

  /** Asked once for each way out. Until then, the page is not on its way. */
  async #mayLeave(): Promise<boolean> {
    this.#keepsText = this.isOnItsWay = false;
    return (this.isOnItsWay = await this.#parts.mayLeave());
  }

  /** Whether a service worker would send a form again with the page: that request could not be refused any more. */
  async repeatsUnheard(): Promise<boolean> {
    if (!this.#isWorkersForm) return false;
    const redirects = `performance.getEntriesByType('navigation')[0].redirectCount`; // it leads on from a form by that
    return (await this.#parts.page.evaluate(redirects)) === 0;
  }

  /** Whether the page has to be loaded anew once it may ask the person to sign in. True once for each such page. */
  takeUnasked(): boolean {
    if (this.#unasked !== this.#document) return false;
    this.#unasked = undefined;
    return true;
  }

  /** Shows what the server says to whoever has not signed in: its order to ask for that is left out. */
  async #withoutSignIn(paused: Protocol.Fetch.RequestPausedEvent, session: Session): Promise<void> {
    const { requestId, responseHeaders = [] } = paused;
    this.#unasked = this.#next;
    const { body } = await session.send('Fetch.getResponseBody', { requestId });
    const kept = responseHeaders.filter(({ name }) => !/^(www-authenticate|content-(encoding|length))$/i.test(name));
    await session.send('Fetch.fulfillRequest', { requestId, responseCode: 401, responseHeaders: kept, body });
  }

  async #giveFile(
    session: Session,
    requestId: string,
    url: string,
    resourceType: string,
    asker: string | undefined,
  ): Promise<void> {
    const file = await readLocal(url, resourceType, asker).catch(() => {});
    if (file && file.place !== url) {
      if (asker === undefined) this.sentTo(file.place);
      const responseHeaders = [{ name: 'Location', value: file.place }];
      await session.send('Fetch.fulfillRequest', { requestId, responseCode: 302, responseHeaders });
      return;
    }
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: file ? 200 : 404,
      responseHeaders: [{ name: 'Content-Type', value: file?.contentType ?? 'text/plain' }],
      body: (file?.body ?? Buffer.from(`There is no ${fromView(url)}`)).toString('base64'),
    });
  }
}
