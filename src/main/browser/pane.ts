import { setTimeout as wait } from 'node:timers/promises';
import type { BrowserAnnotateState, PageQuestion } from '@halvek/shared/domain/browserAnnotation';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import { cutText } from '@halvek/shared/values';
import { CommandError, ignoreGone } from '../../runtime/commandError.ts';
import type { Download } from '../../runtime/downloads.ts';
import { HANDS_WORLD, type Writer } from '../../runtime/hands.ts';
import { requestOf, type SentRequest } from '../../runtime/sentRequests.ts';
import { type Navigation, NoPageError, SignInError, type View } from '../../runtime/view.ts';
import type { Window } from '../../runtime/window.ts';
import type { PaneSink } from '../panes/contract.ts';
import { TYPING_MAX_WAIT_MS, TYPING_PAUSE_MS } from '../common/personTypes.ts';
import type { AccountWindow } from './accountWindow.ts';
import { type Activation, activateVerified, type Vetting } from './activation.ts';
import { mayPageOpen, normalizeTarget, pageKey, redactUrlForHistory } from './address.ts';
import { Comments } from './comments/comments.ts';
import { PageDownloads } from './downloads.ts';
import { PaneInput } from './input.ts';
import type { ActivationTarget, Rect } from './page/contract.ts';
import { PageWindows } from './pageWindows.ts';
import { profileOf } from './profiles.ts';
import { say } from './texts.ts';

const DEFAULT_PANE_SIZE = { width: 1200, height: 800 };
const MAX_ACTION_HISTORY = 10;
const MAX_LOG = 200_000;
/** A page that hangs has nothing to say. */
const ACTIVATION_MS = 500;
/** What a page asks so soon after a step of the person's comes of that. */
const STEP_COUNTS_MS = 5000;
/** What is no larger than this is not seen. */
const MIN_SIZE = 10;

/** `keeps`: the page has stayed, as it would have lost text that somebody has typed and not saved. */
type LoadResult = { ok: true; url: string } | { ok: false; message: string; keeps?: Writer | undefined };

/** What a page has wanted during the steps of agents. It got nothing of it. */
interface Obstacles {
  /** What it has asked last. */
  declined: Pick<PageQuestion, 'kind' | 'text'>[];
  /** Whose unsaved text has kept it from being left. */
  keeps: Writer | undefined;
  /** Whether it gave a file to save. */
  gaveFile: boolean;
}

/** Looks where an address leads on to that an agent has opened, until somebody presses something there. */
export interface NavigationWatch {
  allows(url: string): boolean;
}

interface PaneOptions {
  id: string;
  /** With an account, the page has its session, and a window of its own. */
  webAccountId: string | null;
  sink: PaneSink;
  annotationsDir: string | undefined;
  /** The address, the history or the comments are others now. */
  changed: () => void;
  /** Somebody has typed or the person has clicked in the page: now something may be lost with it. */
  used: () => void;
  /** A download has begun, goes on or has ended. */
  downloaded: (download: Download) => void;
  /** For the person, wherever they are. */
  notify: (text: string) => void;
  /** Without it, no link is ever opened on an agent's behalf. */
  vetting: (() => Promise<Vetting>) | undefined;
  /** How long an agent waits for the page. Those who act for web accounts have a limit of their own. */
  patienceMs: number;
}

/** One browser pane. It outlives its page: when the window was lost, `open` brings both back. */
export class BrowserPane {
  readonly id: string;
  readonly webAccountId: string | null;
  ownWindow: AccountWindow | undefined;
  /** Where it is, or was last sent to. */
  url = 'about:blank';
  title = '';
  log = '';
  /** What was done here, without typed text and queries. */
  actions: string[] = [];
  watch: NavigationWatch | null = null;
  closed = false;
  /** Ends when its window is there, or could not be opened. */
  opening: Promise<unknown> = Promise.resolve();
  bounds: Rect = { x: 0, y: 0, ...DEFAULT_PANE_SIZE };
  visible = false;
  readonly patienceMs: number;
  #declined: Obstacles['declined'] = [];
  #keeps: Writer | undefined;
  #agentSteps = 0;
  /** Steps that do not give up even what the agent itself has typed. */
  #carefulSteps = 0;
  /** Who has last changed something in a page's document; the person's text stays theirs. */
  readonly #writers = new WeakMap<View, Writer>();
  /** When the person has last pressed a key in the page. */
  #lastKeyAt = -Infinity;
  /** When they have last clicked there too, or have sent it elsewhere. */
  #lastStepAt = -Infinity;
  /** When the page began to ask what a step of the person's has led to. */
  #asksPersonSince: number | undefined;
  /** The person closes its window. */
  #isLeaving = false;
  /** The person was asked whether to leave, and would not. */
  #hasStayed = false;
  #loads = 0;
  /** How many the page has shown. */
  #documents = 0;
  /** How often the person has clicked or pressed Enter in the page, or led it elsewhere. */
  personSteps = 0;
  readonly comments: Comments;
  readonly downloads: PageDownloads;
  readonly input = new PaneInput(this);
  readonly #options: PaneOptions;
  readonly #windows = new PageWindows(
    (view, isInView) => view.place(this.bounds, isInView && this.visible),
    () => this.#showOther(this.#view!),
  );
  #hearsRequests: ((request: SentRequest) => void) | undefined;
  #pid: number | undefined;
  /** The page may run in another process than the one that is known. */
  #pidIsOld = true;

  constructor(options: PaneOptions) {
    this.id = options.id;
    this.webAccountId = options.webAccountId;
    this.patienceMs = options.patienceMs;
    this.#options = options;
    this.downloads = new PageDownloads(options.changed, options.notify);
    this.comments = new Comments(this, options.annotationsDir, options.changed);
  }

  get #view(): View | undefined {
    return this.#windows.current;
  }
  get hasPage(): boolean {
    return !this.closed && this.#view?.closed === false;
  }
  /** Nothing was opened yet, as after a restart. What a page draws into a window of its own has no address either. */
  get isEmpty(): boolean {
    return this.url === 'about:blank' && !this.#windows.canClose;
  }
  /** Whether the person could click there too. */
  get takesInput(): boolean {
    return this.hasPage && this.visible;
  }
  get address(): string {
    return this.hasPage ? this.#view!.url : this.url;
  }
  get canGoBack(): boolean {
    return this.#windows.canClose || (this.#view?.canGoBack ?? false);
  }
  get question(): PageQuestion | null {
    return this.#windows.asking?.question ?? null;
  }
  get #writer(): Writer | undefined {
    return this.#view && this.#writers.get(this.#view);
  }

  /** What the UI shows around the page. */
  get state(): BrowserAnnotateState {
    return {
      paneId: this.id,
      url: this.url,
      title: this.title,
      canGoBack: this.canGoBack,
      canGoForward: this.#view?.canGoForward ?? false,
      question: this.question,
      downloads: [...this.downloads.list],
      enabled: this.comments.enabled,
      annotations: structuredClone(this.comments.pins),
    };
  }

  /** The page; fails while there is none. One that is being closed takes a while to go, and nothing may reach it. */
  page(): View {
    if (this.closed) throw new Error('pane does not exist');
    if (!this.hasPage) throw new Error('The page is not there: its window is being opened.');
    return this.#view!;
  }

  /** In the page that is in view once its site has answered: also when a step has opened that in a window. */
  async runInView(script: string, world: string): Promise<any> {
    await this.page().opening;
    await this.#windows.opening;
    const page = this.page();
    return page.run(script, world).catch((error: unknown) => {
      // Many a window closes itself once it has done its work, and the page that has opened it is in view again.
      throw page.closed && this.hasPage ? new CommandError('run', 'movedOn', 'The window has closed itself') : error;
    });
  }

  /** What the page's document knows of the hands that are on it: a call of `Hands`. Undefined when it has just gone. */
  askHands(call: string): Promise<any> {
    return this.page().run(`evuHands.${call}`, HANDS_WORLD).catch(ignoreGone);
  }

  /** What was found last: telling it takes a while, so a page that has gone elsewhere is looked up for the next call. */
  get pid(): number | undefined {
    if (this.#pidIsOld && this.hasPage) void this.#readPid();
    return this.#pid;
  }
  async #readPid(): Promise<void> {
    this.#pidIsOld = false;
    this.#pid = await this.page()
      .processId()
      .catch(() => undefined);
  }

  /** Puts the page into the window: empty, or where it was before the window was lost. */
  async open(window: Window): Promise<void> {
    const view = await window.addView({
      profile: profileOf(this.webAccountId),
      webOnly: this.webAccountId !== null,
      allowNavigation: (navigation) => this.#allows(navigation),
      mayDownload: this.downloads.mayBegin,
      opened: (opened) => {
        if (this.closed) return false;
        this.#windows.add(opened);
        this.#listen(opened);
        return true;
      },
    });
    if (this.closed || this.hasPage) return view.close(); // the window's load has it opened a second time
    this.#windows.current = this.downloads.page = view;
    this.#listen(view);
    await this.#place();
    await view.load(this.url).catch(() => {}); // the log has it
  }

  /** Another page is in view: one has opened a window, or has closed it. */
  #showOther(view: View): void {
    this.downloads.page = view;
    this.url = view.url;
    this.title = view.title;
    this.#documents += 1;
    this.#pidIsOld = true;
    void this.comments.sync();
    this.#options.changed();
  }

  async close(): Promise<void> {
    this.closed = true;
    if (this.ownWindow) return this.ownWindow.window.close();
    await this.#windows.closeAll();
  }

  place(bounds: Rect, visible: boolean): void {
    const [x, y, width, height] = [bounds.x, bounds.y, bounds.width, bounds.height].map(Math.round) as [
      number,
      number,
      number,
      number,
    ];
    this.visible = visible && width > MIN_SIZE && height > MIN_SIZE;
    // A page that is only scrolled away keeps its size, and with it its layout.
    if (this.visible || (width > MIN_SIZE && height > MIN_SIZE)) this.bounds = { x, y, width, height };
    this.#place().catch(() => {}); // it will be placed when it is back
  }

  async #place(): Promise<void> {
    if (this.hasPage) await this.#view!.place(this.bounds, this.visible);
    if (!this.visible) await this.#windows.hideEmpty();
  }

  /** Brings the window of an account's pane to the person who has asked for it, with the keyboard in its page. */
  async raise(): Promise<void> {
    await this.opening;
    await this.ownWindow?.window.raise();
    if (this.hasPage) await this.page().focus();
  }

  /** Opens what the person or an agent has asked for. */
  async load(
    target: string,
    by: Writer = this.#agentSteps > 0 ? 'agent' : 'person',
    watch: NavigationWatch | null = null,
    anew = false,
  ): Promise<LoadResult> {
    this.watch = watch;
    const url = normalizeTarget(target);
    this.url = url;
    this.appendLog(say('navigate', { url }));
    this.recordAction('navigate', redactUrlForHistory(url));
    const load = ++this.#loads;
    this.#keeps = undefined;
    this.#hasStayed = false;
    try {
      await this.#letObject();
      const mayHoldText = by === 'agent' && this.#writer === 'person';
      if (mayHoldText && (await this.#wouldLoseText(url)) && !this.#mayLeave()) throw new Error(say('unsaved'));
      this.#noteSent(by);
      const loading = this.page().load(url, anew);
      await (by === 'agent' && !this.webAccountId ? this.#inTime(loading) : loading);
      await this.#windows.dropOthers().catch(ignoreGone);
      return { ok: true, url };
    } catch (error) {
      if (load !== this.#loads) return { ok: true, url: this.url }; // sent elsewhere meanwhile: it has not failed
      if (this.hasPage) this.url = this.page().url; // it may not have left the page before
      this.#options.changed();
      if (this.#keeps) return { ok: false, message: say('unsaved'), keeps: this.#keeps };
      if (this.#hasStayed) return { ok: true, url: this.url }; // as the person has chosen
      const isTheirs = error instanceof NoPageError || error instanceof SignInError;
      if (isTheirs && by === 'person') return { ok: true, url: this.url };
      if (error instanceof NoPageError) this.downloads.agentKnows();
      return { ok: false, message: (error as Error).message };
    }
  }

  /**
   * The person's, by a step of an agent. The page objects, too, but a site whose service worker gives its pages is there before
   * that is heard.
   */
  async #wouldLoseText(url: string): Promise<boolean> {
    const page = this.page();
    if (!(await page.takeOver())) return true; // too busy to tell
    const staysInDocument = url.includes('#') && pageKey(URL.parse(url)?.href ?? url) === pageKey(page.url);
    return !staysInDocument && page.holdsUnsent();
  }

  /** A document that has begun is what came of the address. Else the way there ends: nobody would look at what comes late. */
  async #inTime(loading: Promise<void>): Promise<void> {
    const { patienceMs } = this;
    const before = this.#documents;
    const isLate = await Promise.race([loading.then(() => false), wait(patienceMs, true, { ref: false })]);
    if (!isLate || this.#documents > before) return;
    await this.page().stop();
    throw new Error(`Nothing came from there within ${patienceMs / 1000} s, so the page has stayed where it was.`);
  }

  /** Whether a step can be taken in the page. Not while it waits for its site to answer the last one, nor while it hangs. */
  async answers(): Promise<boolean> {
    const answered = this.runInView('0', 'app').then(
      () => true,
      () => true, // a step would tell why
    );
    return Promise.race([answered, wait(this.patienceMs, false, { ref: false })]);
  }

  /** The browser asks no page whether to leave it that had no click and no key, and an agent's text comes without. */
  async #letObject(view = this.page()): Promise<void> {
    if (this.#writers.has(view)) await Promise.race([view.run('0'), wait(ACTIVATION_MS, undefined, { ref: false })]);
  }

  async answer(questionId: number, accept: boolean, text?: string): Promise<void> {
    this.#lastStepAt = performance.now(); // the page may ask on
    if (this.question?.id === questionId && this.question.kind === 'leave') this.#hasStayed = !accept;
    await this.#windows.asking?.answer(questionId, accept, text);
  }

  /** For the person who closes its window: they are asked when text is not saved. */
  async mayClose(): Promise<boolean> {
    if (!this.hasPage) return true;
    if (this.#isLeaving) return false; // they are asked already
    this.#isLeaving = true;
    try {
      for (const page of this.#windows.pages) if (!(await page.leave())) return false;
      return true;
    } finally {
      this.#isLeaving = false;
    }
  }

  /** Whose text would be lost with the pane, as it is not saved. Comments are text of the person's until they are sent. */
  async unsavedTextOf(): Promise<Writer | undefined> {
    if (this.comments.pins.length > 0) return 'person';
    const writers = await Promise.all(
      this.#windows.pages.map(async (page) => {
        await this.#letObject(page);
        return (await page.holdsUnsaved()) ? (this.#writers.get(page) ?? 'person') : undefined;
      }),
    );
    return writers.includes('person') ? 'person' : writers.find(Boolean);
  }

  /** Whether the person would lose what they have typed there. */
  async holdsText(): Promise<boolean> {
    return (await this.unsavedTextOf().catch(ignoreGone)) === 'person';
  }

  #noteSent(by: Writer): void {
    if (by === 'person') {
      this.#lastStepAt = performance.now();
      this.personSteps += 1;
    }
    this.downloads.sentBy(by);
  }

  /** Whether what the page does now comes of a click or key of the person's. */
  #isPersons(): boolean {
    return this.#view?.downloads.hand === 'person' && performance.now() - this.#lastStepAt < STEP_COUNTS_MS;
  }

  async move(action: 'back' | 'forward' | 'reload'): Promise<boolean> {
    this.watch = null;
    const page = this.page();
    this.#noteSent('person'); // no agent has these buttons
    if (action === 'reload') await page.reload();
    else if (!(await page[action]())) {
      if (action === 'forward' || !this.#windows.canClose) return false;
      await this.#windows.close();
    }
    this.appendLog(`→ ${action}`);
    return true;
  }

  /**
   * Runs a step of an agent, which never waits for the person: whatever the page asks is declined at once, but for what it
   * `asksPerson`. It leaves no page with unsaved text of the person's, and if it is `careful`, none with the agent's own.
   */
  async asAgent<T>(step: () => Promise<T>, careful = false): Promise<T> {
    const { question } = this;
    if (question && !this.asksPerson) {
      // The person can go, or load the page, once more.
      if (question.kind === 'leave' || question.kind === 'resend') void this.answer(question.id, false);
      else this.#decline(question);
    }
    this.#agentSteps += 1;
    if (careful) this.#carefulSteps += 1;
    try {
      return await step();
    } finally {
      this.#agentSteps -= 1;
      if (careful) this.#carefulSteps -= 1;
    }
  }

  /** What agents have met here since this was last asked: each is told once. */
  takeObstacles(): Obstacles {
    const { downloads } = this;
    const met = { declined: this.#declined, keeps: this.#keeps, gaveFile: downloads.agentWants };
    this.#declined = [];
    this.#keeps = undefined;
    downloads.agentWants = false;
    return met;
  }

  /** Opens a link for an agent, if it is still what was read and leads where it may. */
  async activateVerified(target: ActivationTarget): Promise<Activation> {
    return activateVerified(this, target, await this.#options.vetting?.());
  }

  /** Whether the person has to answer the page, which stands still until then. They get a while for it. */
  get asksPerson(): boolean {
    return this.#asksPersonSince !== undefined && performance.now() - this.#asksPersonSince < TYPING_MAX_WAIT_MS;
  }
  /** Or answers what the page asks them. Agents act only while they don't. */
  get personTypes(): boolean {
    return performance.now() - this.#lastKeyAt < TYPING_PAUSE_MS || this.asksPerson;
  }

  /** Waits for a pause in the person's typing there. False when there is none until `end`. */
  async untilPersonRests(signal?: AbortSignal, end = performance.now() + TYPING_MAX_WAIT_MS): Promise<boolean> {
    while (this.personTypes) {
      if (performance.now() > end) return false;
      await wait(Math.max(50, this.#lastKeyAt + TYPING_PAUSE_MS - performance.now()), undefined, { signal });
    }
    return true;
  }

  #mayLeave(): boolean {
    const writer = this.#writer ?? 'person';
    if (writer === 'agent' && this.#carefulSteps === 0) return true;
    this.#keeps = writer;
    this.appendLog(say('unsaved'));
    return false;
  }

  #decline(question: PageQuestion): void {
    if (question.kind === 'leave') {
      this.#windows.asking?.answer(question.id, this.#mayLeave()).catch(ignoreGone);
      return;
    }
    const text = question.kind === 'resend' ? say('sendsAgain') : cutText(question.text, 500);
    this.#declined = [...this.#declined, { kind: question.kind, text }].slice(-MAX_ACTION_HISTORY);
    this.appendLog(say('unanswered', { text }));
    this.#windows.asking?.answer(question.id, false).catch(ignoreGone);
  }

  appendLog(line: string): void {
    if (this.closed) return;
    this.log = `${this.log}${line}\n`.slice(-MAX_LOG);
    this.#options.sink({ type: 'data', paneId: this.id, chunk: `${line}\r\n` });
  }

  recordAction(kind: string, detail = ''): void {
    if (['click', 'type', 'press'].includes(kind) && this.#view && !this.#writer)
      this.#writers.set(this.#view, 'agent');
    this.actions = [...this.actions, `${kind} ${detail}`.trim()].slice(-MAX_ACTION_HISTORY);
  }

  setStatus(status: PaneStatus): void {
    if (!this.closed) this.#options.sink({ type: 'status', paneId: this.id, status });
  }

  /** What the page sends from now on, also into a new window. Gives a way to end it. */
  async hearRequests(listener: (request: SentRequest) => void): Promise<() => void> {
    this.#hearsRequests = listener;
    const stop = await this.page().hearRequests(listener);
    return () => {
      this.#hearsRequests = undefined;
      stop();
    };
  }

  #allows(navigation: Navigation): boolean {
    const { url, mainFrame, opensWindow, by } = navigation;
    if (opensWindow) this.#hearsRequests?.(requestOf(navigation));
    if (!mainFrame) return true;
    if (by === 'page' && !mayPageOpen(url)) return false;
    if (by === 'page' && this.#isPersons()) this.personSteps += 1;
    return (by === 'app' || this.watch?.allows(url)) ?? true;
  }

  #listen(view: View): void {
    const { changed, used } = this.#options;
    this.downloads.follow(view);
    view.on('download', this.#options.downloaded);
    const isBehind = () => this.#windows.isBehind(view);
    const isInView = () => view === this.#view;
    view.on('loading', () => isBehind() || this.setStatus('thinking'));
    view.on('idle', () => isBehind() || this.setStatus('idle'));
    view.on('closed', () => isInView() || this.setStatus('idle'));
    view.on('loaded', () => {
      if (!isInView()) return;
      void this.comments.sync();
      this.title = view.title;
      this.appendLog(`✓ ${this.title || say('untitled')} — ${this.url}`);
      changed();
    });
    view.on('failed', ({ url, reason, code }) => this.appendLog(say('loadFailed', { reason, code, url })));
    view.on('navigated', (url, sameDocument) => {
      if (!sameDocument) this.#writers.delete(view);
      if (!isInView()) return;
      this.url = url;
      if (sameDocument) {
        void this.comments.sync();
        if (this.#isPersons()) this.personSteps += 1;
      } else {
        this.#documents += 1;
        this.#pidIsOld = true;
      }
      changed();
    });
    view.on('titled', (title) => {
      if (!isInView()) return;
      this.title = title;
      changed();
    });
    view.on('written', (by) => {
      if (by === 'person' || !this.#writers.has(view)) this.#writers.set(view, by);
      used();
    });
    view.on('typed', (isEnter) => {
      this.watch = null;
      this.#lastKeyAt = this.#lastStepAt = performance.now();
      if (isEnter) this.personSteps += 1; // it opens what they have found or chosen, as a click does
    });
    // A window that becomes active by that click can keep the keyboard for its title bar.
    view.on('clicked', () => {
      this.watch = null;
      this.#lastStepAt = performance.now();
      this.personSteps += 1;
      used();
      if (this.ownWindow) view.focus().catch(ignoreGone);
    });
    view.on('steered', (way) => void this.move(way).catch(ignoreGone));
    view.on('history', changed);
    view.on('question', () => {
      const isPersons = this.question !== null && (this.#isLeaving || this.#isPersons());
      this.#asksPersonSince = isPersons ? performance.now() : undefined;
      if (this.question && this.#agentSteps > 0 && !isPersons) this.#decline(this.question);
      else changed();
      // A taskbar closes minimised windows too.
      if (this.question && this.#isLeaving) this.ownWindow?.window.raise().catch(ignoreGone);
    });
    view.on('console', (text) => isInView() && this.comments.receive(text));
    view.on('crashed', () => {
      this.appendLog(say('crashed'));
      this.setStatus('idle');
    });
  }
}
