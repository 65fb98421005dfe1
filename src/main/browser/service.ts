import type { BrowserAnnotateState, BrowserAnnotation } from '@halvek/shared/domain/browserAnnotation';
import type { PageDownloadAction } from '@halvek/shared/domain/pageDownload';
import type { Pane } from '@halvek/shared/domain/pane';
import { ignoreGone } from '../../runtime/commandError.ts';
import type { FileOffer, FileOutcome } from '../../runtime/fileChooser.ts';
import type { Writer } from '../../runtime/hands.ts';
import type { Window } from '../../runtime/window.ts';
import { createShotFile } from '../common/shotFile.ts';
import type { PaneService, PaneSink, RunningPane } from '../panes/contract.ts';
import { openAccountWindow, type OpenWindow } from './accountWindow.ts';
import { type Activation, activateVerified, type Vetting } from './activation.ts';
import { formatAnnotationsMessage } from './comments/pins.ts';
import { BrowserAnnotateError } from './errors.ts';
import type { Key, TypeOptions } from './input.ts';
import type { ActivationTarget, PageProbe, Rect } from './page/contract.ts';
import { BrowserPane, type LoadResult } from './pane.ts';
import { flushProfile } from './profiles.ts';
import { probePage } from './reading.ts';
import { say } from './texts.ts';

interface BrowserPaneOptions {
  /** Where the pictures of comments are kept: agents read them later. */
  annotationsDir?: string;
  onAnnotateState?: (state: BrowserAnnotateState) => void;
  /** Without it, no link is ever opened on an agent's behalf. */
  vetting?: () => Promise<Vetting>;
  /** Without it, the pane of a web account gets no page. */
  accounts?: AccountPanes | undefined;
  patienceMs?: number;
}

interface AccountPanes {
  openWindow: OpenWindow;
  labelOf(accountId: string): string;
  /** By the person, or with the whole browser. The pane is to be closed. */
  onWindowClosed(paneId: string): void;
}

const NO_PANE = { ok: false, message: 'pane does not exist' } as const;
const NO_ANSWER = {
  ok: false,
  message:
    'The page does not answer: it hangs, asks the user something, or still waits for its site. Try again in a while, or open an address.',
} as const;

/** Real web pages in the grid, which the person uses and agents drive. A pane without a page is never an error. */
export class BrowserPaneService implements PaneService {
  readonly #sink: PaneSink;
  readonly #getWindow: () => Window | null;
  readonly #options: BrowserPaneOptions;
  readonly #panes = new Map<string, BrowserPane>();
  readonly #changed = new Set<string>();
  /** How long an agent waits for a page. */
  readonly patienceMs: number;

  constructor(sink: PaneSink, getWindow: () => Window | null, options: BrowserPaneOptions = {}) {
    this.#sink = sink;
    this.#getWindow = getWindow;
    this.#options = options;
    this.patienceMs = options.patienceMs ?? 20_000;
  }

  // The engine of the panes

  async create(record: Pane): Promise<RunningPane> {
    const paneId = record.id;
    const window = this.#getWindow();
    if (!window || window.closed || (record.webAccountId && !this.#options.accounts)) {
      this.#sink({ type: 'error', paneId, message: say('noWindow') });
      this.#sink({ type: 'status', paneId, status: 'error' });
      return { scrollback: '' };
    }
    const pane = new BrowserPane({
      id: paneId,
      webAccountId: record.webAccountId,
      sink: this.#sink,
      annotationsDir: this.#options.annotationsDir,
      changed: () => this.#tell(paneId),
      notify: (text) => void this.#getWindow()?.notify('Halvek Evu', text).catch(ignoreGone),
      patienceMs: this.patienceMs,
    });
    this.#panes.set(paneId, pane);
    const opening = record.webAccountId
      ? this.#openOwnWindow(pane, record.webAccountId, this.#options.accounts!)
      : pane.open(window).catch(() => {}); // the window is being loaded anew, and `restorePages` comes after that
    pane.opening = opening.catch(() => {}); // its creator hears of it
    try {
      await opening;
    } catch (error) {
      await this.#drop(pane);
      throw error;
    }
    pane.appendLog(say('ready'));
    pane.setStatus('idle');
    return this.#asRunning(pane);
  }

  #asRunning(pane: BrowserPane): RunningPane {
    return {
      get scrollback() {
        return pane.log;
      },
      get pid() {
        return pane.pid;
      },
      send: async (text, { byPerson = false, mayBegin } = {}) => {
        const navigate = () => this.navigate(pane.id, text.trim());
        if (byPerson) return (await navigate()).ok ? 'taken' : 'takenBack';
        const mayLeave = (await pane.untilPersonRests()) && mayBegin?.() !== false;
        return mayLeave && (await pane.asAgent(navigate)).ok ? 'taken' : 'takenBack';
      },
      interrupt: async () => {
        if (pane.hasPage) await pane.page().stop();
        return true;
      },
      holdsText: () => this.holdsText(pane.id),
      close: async (withApp) => {
        await this.#drop(pane);
        // At the app's end, the browser writes all profiles by itself.
        if (pane.webAccountId && !withApp) await this.flush(pane.webAccountId);
      },
    };
  }

  async #drop(pane: BrowserPane): Promise<void> {
    this.#panes.delete(pane.id);
    await pane.close().catch(ignoreGone);
  }

  /** In the grid its page would be hidden, and take no input, whenever the person looks at the chat. */
  async #openOwnWindow(pane: BrowserPane, accountId: string, accounts: AccountPanes): Promise<void> {
    const own = await openAccountWindow(accounts.openWindow, pane, () => accounts.labelOf(accountId));
    if (pane.closed) return own.window.close();
    pane.ownWindow = own;
    own.window.on('closed', () => {
      if (this.#panes.get(pane.id) !== pane) return;
      pane.appendLog(say('windowClosed'));
      accounts.onWindowClosed(pane.id);
    });
    await pane.open(own.window);
  }

  /** Where the pane is or was sent to, once its window is there. */
  async addressOf(paneId: string): Promise<string | undefined> {
    await this.#panes.get(paneId)?.opening;
    return this.#panes.get(paneId)?.url;
  }

  /** Only for a page in a window of its own: in the grid it would take the keyboard from the person. */
  async focus(paneId: string): Promise<void> {
    await this.#require(paneId).page().focus();
  }

  /** Brings the window of an account's pane to the person who has asked for it, with the keyboard in its page. */
  async raise(paneId: string): Promise<void> {
    const pane = this.#panes.get(paneId);
    await pane?.opening;
    await pane?.ownWindow?.window.raise();
    if (pane?.hasPage) await pane.page().focus();
  }

  /** For a window that was opened or loaded anew: what it showed before is gone from it. */
  async restorePages(): Promise<void> {
    const window = this.#getWindow();
    if (!window || window.closed) return;
    const lost = [...this.#panes.values()].filter((pane) => !pane.hasPage && !pane.webAccountId);
    await Promise.allSettled(lost.map((pane) => pane.open(window)));
  }

  /** Brings an account's cookies to the disk. It never fails, but tells the log. */
  flush(accountId: string, occasion = 'using it'): Promise<boolean> {
    const open = [...this.#panes.values()].find((pane) => pane.webAccountId === accountId && pane.hasPage);
    return flushProfile(accountId, occasion, open?.page() ?? this.#getWindow());
  }
  async holdsText(paneId: string): Promise<boolean> {
    const writer = await this.#panes.get(paneId)?.unsavedTextOf().catch(ignoreGone);
    return writer === 'person';
  }
  /** The titles of the pages in these panes whose text is not saved. */
  async unsaved(paneIds: readonly string[]): Promise<string[]> {
    const panes = paneIds.flatMap((id) => this.#panes.get(id) ?? []);
    const writers = await Promise.all(panes.map((pane) => pane.unsavedTextOf().catch(ignoreGone)));
    return panes.filter((_, at) => writers[at]).map(({ title, url }) => title || url);
  }

  // Places and addresses

  setBounds(paneId: string, rect: Rect, visible: boolean): void {
    const pane = this.#panes.get(paneId);
    if (pane && !pane.webAccountId) pane.place(rect, visible);
  }
  personSteps(paneId: string): number {
    return this.#panes.get(paneId)?.personSteps ?? 0;
  }
  /** Whether the person could click there too. */
  canReceiveInput(paneId: string): boolean {
    const pane = this.#panes.get(paneId);
    return pane !== undefined && pane.hasPage && pane.visible;
  }

  /** `by`: who wants it, where that is known. Else it is an agent, if one is at work in the page. */
  async navigate(paneId: string, target: string, by?: 'person'): Promise<LoadResult> {
    this.endNavigationWatch(paneId);
    return this.#panes.get(paneId)?.load(target, by) ?? NO_PANE;
  }
  endNavigationWatch(paneId: string): void {
    const pane = this.#panes.get(paneId);
    if (pane) pane.watch = null;
  }
  async history(paneId: string, action: 'back' | 'forward' | 'reload'): Promise<{ ok: boolean }> {
    return { ok: await this.#require(paneId).move(action) };
  }

  async answerPage(paneId: string, questionId: number, accept: boolean, text?: string): Promise<void> {
    await this.#require(paneId).answer(questionId, accept, text);
  }

  async download(paneId: string, id: string, action: PageDownloadAction): Promise<void> {
    await this.#require(paneId).downloads.act(id, action);
  }

  // What agents do

  /** Whether a step can be taken in the page; waits for that, but not for long. */
  async answers(paneId: string): Promise<boolean> {
    return (await this.#asAgent(paneId, (pane) => pane.answers())) ?? true;
  }
  /** Null when the page does not answer. */
  async probe(paneId: string): Promise<PageProbe | null> {
    const page = this.#asAgent(paneId, async (pane) => ((await pane.answers()) ? probePage(pane) : null));
    return (await page.catch(() => null)) ?? null;
  }
  async read(paneId: string) {
    if (!(await this.answers(paneId))) return NO_ANSWER;
    const page = await this.#asAgent(paneId, probePage);
    if (!page) return NO_PANE;
    const { title, url, text, clickables } = page;
    return { ok: true as const, title, url, text, clickables: clickables.map(({ label, x, y }) => ({ label, x, y })) };
  }
  async click(
    paneId: string,
    x: number,
    y: number,
    isStillThere?: () => boolean | Promise<boolean>,
    leaving?: () => void,
    arrived?: () => Promise<void>,
  ) {
    return (await this.#asAgent(paneId, ({ input }) => input.click(x, y, isStillThere, leaving, arrived))) ?? false;
  }
  async type(paneId: string, text: string, options?: TypeOptions): Promise<boolean> {
    return (await this.#asAgent(paneId, ({ input }) => input.type(text, options))) ?? false;
  }
  async typingSettled(paneId: string): Promise<void> {
    await this.#panes.get(paneId)?.input.typingSettled();
  }
  /** A script of ours has entered this into the page. */
  noteTyped(paneId: string, text: string): void {
    this.#panes.get(paneId)?.input.noteTyped(text);
  }
  async press(paneId: string, key: Key, leaving?: () => void): Promise<boolean> {
    return (await this.#asAgent(paneId, ({ input }) => input.press(key, leaving))) ?? false;
  }
  /** Whether a key would go there: a list of the page's controls holds none of a frame. */
  async hasFocusInFrame(paneId: string): Promise<boolean> {
    return (await this.#require(paneId).page().askFocusInFrame('() => true')) ?? false;
  }
  async scroll(paneId: string, deltaY: number): Promise<boolean> {
    return (await this.#asAgent(paneId, ({ input }) => input.scroll(deltaY))) ?? false;
  }
  async activateVerified(paneId: string, target: ActivationTarget): Promise<Activation> {
    const activation = this.#asAgent(paneId, async (pane) =>
      activateVerified(pane, target, await this.#options.vetting?.()),
    );
    return (await activation) ?? { ok: false, reason: 'no_pane', moved: false };
  }
  async offerFiles(paneId: string, offer: FileOffer): Promise<FileOutcome> {
    return this.#require(paneId).page().offerFiles(offer);
  }
  /**
   * Waits for a pause in the person's typing, as terminals do. False when there is none for long, or until `end`. It lies
   * with those who act to wait first, as they have to ask afterwards whether they still may.
   */
  async untilPersonRests(paneId: string, signal?: AbortSignal, end?: number): Promise<boolean> {
    return (await this.#panes.get(paneId)?.untilPersonRests(signal, end)) ?? true;
  }
  /** Or answers what the page asks them. */
  personTypes(paneId: string): boolean {
    return this.#panes.get(paneId)?.personTypes ?? false;
  }
  /** Until they have answered, the page can't even be looked at. */
  asksPerson(paneId: string): boolean {
    return this.#panes.get(paneId)?.asksPerson ?? false;
  }
  async withoutFileDialog(paneId: string, step: () => Promise<unknown>): Promise<boolean> {
    const pane = this.#require(paneId);
    return pane.asAgent(() => pane.page().withoutFileDialog(step)); // a question of the page would hold this up too
  }
  /** For several steps of an agent in a row: a question of the page would stop every script between them. */
  asAgent<T>(paneId: string, steps: () => Promise<T>, careful = false): Promise<T> {
    return this.#panes.get(paneId)?.asAgent(steps, careful) ?? steps();
  }
  /** Whose unsaved text has kept the page from being left since it was last asked. */
  takeKeeps(paneId: string): Writer | undefined {
    const pane = this.#panes.get(paneId);
    const keeps = pane?.keeps;
    if (pane) pane.keeps = undefined;
    return keeps;
  }
  /** What the page has asked meanwhile, each told once. */
  takeDeclined(paneId: string): BrowserPane['declined'] {
    return this.#panes.get(paneId)?.declined.splice(0) ?? [];
  }
  /** Whether an agent has pressed what gives a file since it was last told. Nothing was saved. */
  takeWantedFile(paneId: string): boolean {
    const downloads = this.#panes.get(paneId)?.downloads;
    const isWanted = downloads?.agentWants ?? false;
    if (downloads) downloads.agentWants = false;
    return isWanted;
  }
  async #asAgent<T>(paneId: string, step: (pane: BrowserPane) => Promise<T>): Promise<T | undefined> {
    const pane = this.#panes.get(paneId);
    return pane?.asAgent(() => step(pane));
  }
  actionHistory(paneId: string, limit = 10): readonly string[] {
    return this.#panes.get(paneId)?.actions.slice(-limit) ?? [];
  }

  /** A picture in the temporary folder, which only this user can read. */
  async screenshot(paneId: string): Promise<{ ok: true; path: string } | { ok: false; message: string }> {
    const pane = this.#panes.get(paneId);
    if (!pane) return NO_PANE;
    if (!(await this.answers(paneId))) return NO_ANSWER;
    const picture = await pane.asAgent(() => pane.page().capture());
    const file = await createShotFile(paneId.slice(0, 8), picture);
    pane.appendLog(`📷 ${file}`);
    pane.recordAction('screenshot');
    return { ok: true, path: file };
  }
  /** For a live picture; null when there is none. A width of 0 keeps the page's own. */
  async captureJpeg(paneId: string, width: number, quality = 60): Promise<Buffer | null> {
    try {
      const page = this.#panes.get(paneId)?.page();
      const picture = await page?.capture({ jpegQuality: width > 0 ? 90 : quality });
      if (!picture || width <= 0) return picture ?? null;
      return (await this.#getWindow()?.encodeJpeg(picture, { width, quality }))?.bytes ?? null;
    } catch {
      return null;
    }
  }
  /** Runs a script of ours that shares the page's document, and nothing else. */
  async runIsolated(paneId: string, world: string, script: string): Promise<unknown> {
    const pane = this.#panes.get(paneId);
    if (!pane) throw new Error(NO_PANE.message);
    return pane.page().run(script, world);
  }

  // Comments

  annotateState(paneId: string): BrowserAnnotateState {
    const { url, title, canGoBack, canGoForward, question, comments, downloads } = this.#require(paneId);
    const { enabled, pins } = comments;
    const page = { url, title, canGoBack, canGoForward, question, downloads: [...downloads.list] };
    return { paneId, enabled, ...page, annotations: structuredClone(pins) };
  }
  annotations(paneId: string): BrowserAnnotation[] {
    return this.annotateState(paneId).annotations;
  }
  async setAnnotateMode(paneId: string, enabled: boolean): Promise<BrowserAnnotateState> {
    await this.#require(paneId).comments.setMode(enabled);
    return this.annotateState(paneId);
  }
  updateAnnotation(paneId: string, id: string, comment: string): BrowserAnnotateState {
    this.#require(paneId).comments.update(id, comment);
    return this.annotateState(paneId);
  }
  removeAnnotation(paneId: string, id: string): BrowserAnnotateState {
    this.#require(paneId).comments.remove(id);
    return this.annotateState(paneId);
  }
  clearAnnotations(paneId: string, options?: { keepFiles?: boolean; ids?: string[] }): BrowserAnnotateState {
    this.#require(paneId).comments.clear(options);
    return this.annotateState(paneId);
  }
  async writeAnnotationsJson(paneId: string, pins: BrowserAnnotation[]): Promise<string | null> {
    return this.#require(paneId).comments.writeJson(pins);
  }
  readonly formatAnnotationsMessage = formatAnnotationsMessage;

  #require(paneId: string): BrowserPane {
    const pane = this.#panes.get(paneId);
    if (!pane) throw new BrowserAnnotateError('NO_PANE', `browser pane ${paneId} does not exist`);
    return pane;
  }

  /** A page that loads changes several things at once: the UI hears of them together. */
  #tell(paneId: string): void {
    this.#changed.add(paneId);
    if (this.#changed.size > 1) return;
    setImmediate(() => {
      const changed = [...this.#changed].filter((id) => this.#panes.has(id));
      this.#changed.clear();
      for (const id of changed) {
        this.#panes.get(id)!.ownWindow?.show();
        this.#options.onAnnotateState?.(this.annotateState(id));
      }
    });
  }
}
