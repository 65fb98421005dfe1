import type { BrowserAnnotateState } from '@halvek/shared/domain/browserAnnotation';
import type { Pane } from '@halvek/shared/domain/pane';
import { ignoreGone } from '../../runtime/commandError.ts';
import type { Window } from '../../runtime/window.ts';
import type { PaneService, PaneSink, RunningPane } from '../panes/contract.ts';
import { openAccountWindow, type OpenWindow } from './accountWindow.ts';
import type { Vetting } from './activation.ts';
import { BrowserAnnotateError } from './errors.ts';
import type { Rect } from './page/contract.ts';
import { BrowserPane } from './pane.ts';
import { flushProfile } from './profiles.ts';
import { say } from './texts.ts';

interface BrowserPaneOptions {
  /** Where the pictures of comments are kept: agents read them later. */
  annotationsDir?: string;
  onAnnotateState?: (state: BrowserAnnotateState) => void;
  /** The desktop was to close the main window, which has stayed: its web pages have been used. */
  onWindowKept?: () => void;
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

/** Real web pages in the grid, which the person uses and agents drive. */
export class BrowserPaneService implements PaneService {
  readonly #sink: PaneSink;
  readonly #getWindow: () => Window | null;
  readonly #options: BrowserPaneOptions;
  readonly #panes = new Map<string, BrowserPane>();
  readonly #changed = new Set<string>();
  /** The names of files that are being saved. They outlive their panes, but not the app. */
  readonly downloading = new Map<string, string>();

  constructor(sink: PaneSink, getWindow: () => Window | null, options: BrowserPaneOptions = {}) {
    this.#sink = sink;
    this.#getWindow = getWindow;
    this.#options = options;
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
    const used = () => void this.#getWindow()?.keepOpen(() => this.#options.onWindowKept?.());
    const pane = new BrowserPane({
      id: paneId,
      webAccountId: record.webAccountId,
      sink: this.#sink,
      annotationsDir: this.#options.annotationsDir,
      changed: () => this.#tell(paneId),
      used,
      downloaded: ({ id, name, state }) => {
        if (state !== 'running') return void this.downloading.delete(id);
        this.downloading.set(id, name);
        used();
      },
      notify: (text) => void this.#getWindow()?.notify('Halvek Evu', text).catch(ignoreGone),
      vetting: this.#options.vetting,
      patienceMs: this.#options.patienceMs ?? 20_000,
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
        const load = () => pane.load(text.trim(), byPerson ? 'person' : 'agent');
        if (byPerson) return (await load()).ok ? 'taken' : 'takenBack';
        const mayLeave = (await pane.untilPersonRests()) && mayBegin?.() !== false;
        return mayLeave && (await pane.asAgent(load)).ok ? 'taken' : 'takenBack';
      },
      interrupt: async () => {
        if (pane.hasPage) await pane.page().stop();
        return true;
      },
      holdsText: () => pane.holdsText(),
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

  /** Undefined once it is closed, and for panes of other kinds. */
  find(paneId: string): BrowserPane | undefined {
    return this.#panes.get(paneId);
  }
  /** For those who can do nothing without it. */
  require(paneId: string): BrowserPane {
    const pane = this.#panes.get(paneId);
    if (!pane) throw new BrowserAnnotateError('NO_PANE', `browser pane ${paneId} does not exist`);
    return pane;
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
  /** The titles of the pages in these panes whose text is not saved. */
  async unsaved(paneIds: readonly string[]): Promise<string[]> {
    const panes = paneIds.flatMap((id) => this.#panes.get(id) ?? []);
    const writers = await Promise.all(panes.map((pane) => pane.unsavedTextOf().catch(ignoreGone)));
    return panes.filter((_, at) => writers[at]).map(({ title, url }) => title || url);
  }

  /** In the grid. The page of a web account fills its own window. */
  setBounds(paneId: string, rect: Rect, visible: boolean): void {
    const pane = this.#panes.get(paneId);
    if (pane && !pane.webAccountId) pane.place(rect, visible);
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

  /** A page that loads changes several things at once: the UI hears of them together. */
  #tell(paneId: string): void {
    this.#changed.add(paneId);
    if (this.#changed.size > 1) return;
    setImmediate(() => {
      const changed = [...this.#changed].flatMap((id) => this.#panes.get(id) ?? []);
      this.#changed.clear();
      for (const pane of changed) {
        pane.ownWindow?.show();
        this.#options.onAnnotateState?.(pane.state);
      }
    });
  }
}
