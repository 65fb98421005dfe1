import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Connection, Session } from './connection.ts';
import { firstOf } from './firstOf.ts';
import { pageCall } from './pageScripts.ts';

/** For so long after a click or key, the browser lets a page open dialogs. */
export const PRESS_COUNTS_MS = 5000;
/** A frame that does not answer opens nothing either. */
const FRAME_ANSWERS_MS = 300;
/** The browser begins some 30 ms after a page has sent a form. What it refuses, it may never begin. */
const LEAVES_WITHIN_MS = 1000;
/** The dialog's page is made right after the report of it, if at all, and says what it is once it loads. */
const PRINT_FOLLOWS_MS = 2000;
const PRINT_LOADS_MS = 30_000;
/** Each dialog holds the window for a moment: a page that opens so many in this time is ended. */
const TOO_MANY_PRINTS = 3;
const PRINTS_WITHIN_MS = 10_000;
/** A frame that is only busy answers by then. */
const STANDS_STILL_MS = 1000;

/** Print dialogs that were: several PDFs, also of several pages, may have asked before the first came. */
const ended = new Set<string>();

/**
 * The browser lays a page's dialogs for files and for printing over the whole window, and they take the person's keys. So
 * a hidden page gets none, nor does one that opens files because of a click or key of ours.
 */
export class DialogGuard {
  /** Prints never, and uses no security key. */
  isSealed = false;
  readonly #connection: Connection;
  readonly #page: Session;
  readonly #frames = new Set<Session>();
  #isShown = false;
  /** Runs while one of ours counts for the page. */
  #oursCounts: NodeJS.Timeout | undefined;
  #keepsFilesAway = true;
  #told: Promise<unknown> = Promise.resolve();
  #filesWanted = 0;
  /** Settles when the browser has begun to lead the page where it wants to go. */
  #leaving: Promise<unknown> = Promise.resolve();
  /** When the page has opened one unseen. */
  #prints: number[] = [];

  constructor(connection: Connection, page: Session, pageId: string) {
    this.#connection = connection;
    this.#page = page;
    page.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
      if (frameId !== pageId || disposition !== 'currentTab') return;
      const begins = firstOf(page, ['Page.frameStartedNavigating', 'detached']);
      this.#leaving = Promise.race([begins, wait(LEAVES_WITHIN_MS, undefined, { ref: false })]);
    });
  }

  /** Whether the page may print or use a security key now. */
  get mayOpen(): boolean {
    return this.#isShown && !this.isSealed;
  }

  /** For the page and each frame of another site in it, before their first document where the browser holds them back. */
  watch(frame: Session, isHeld: boolean): Promise<unknown> {
    const world = 'dialogs';
    const source = pageCall('dialogs', 'reportPrints');
    frame.on('Runtime.bindingCalled', ({ name }) => {
      if (name === 'prints' && !this.mayOpen) this.#closePrintDialog();
    });
    if (!isHeld) this.#watchStandstill(frame);
    frame.on('Page.frameStartedNavigating', ({ frameId, url }) => {
      if (url.startsWith('mailto:') && !this.mayOpen) this.#keepFromMail(frameId);
    });
    frame.on('Page.fileChooserOpened', () => this.#filesWanted++);
    frame.on('detached', () => this.#frames.delete(frame));
    frame.on('Inspector.targetCrashed', () => this.#frames.delete(frame)); // until it is loaded anew, it answers nothing
    frame.on('Page.frameNavigated', () => this.#frames.has(frame) || void this.#add(frame));
    return Promise.all([
      frame.send('Runtime.enable'), // else new documents don't get the functions
      frame.send('Runtime.addBinding', { name: 'prints', executionContextName: world }),
      frame.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: world, runImmediately: true }),
      this.#add(frame),
    ]);
  }

  show(isShown: boolean): void {
    this.#isShown = isShown;
    void this.#decide();
  }

  /** A click or key of ours. */
  async press(step: () => Promise<unknown>): Promise<void> {
    await this.#keepFilesAway();
    await step();
    if (this.#oursCounts) void this.#keepFilesAway(); // from now on
  }

  /** What the page opens from now on, it may open for them. */
  personPressed(): void {
    clearTimeout(this.#oursCounts);
    this.#oursCounts = undefined;
    void this.#decide();
  }

  /** Whether the page has asked for a file during the step. */
  async wantsFile(step: () => Promise<unknown>): Promise<boolean> {
    const before = this.#filesWanted;
    await this.#keepFilesAway();
    await step();
    await this.#answers();
    return this.#filesWanted > before;
  }

  #keepFilesAway(): Promise<unknown> {
    clearTimeout(this.#oursCounts);
    this.#oursCounts = setTimeout(() => this.personPressed(), PRESS_COUNTS_MS).unref();
    return this.#decide();
  }

  /** Settles when all frames know. */
  #decide(): Promise<unknown> {
    const keepsAway = !this.#isShown || this.#oursCounts !== undefined;
    if (keepsAway !== this.#keepsFilesAway) {
      this.#keepsFilesAway = keepsAway;
      this.#told = this.#each((frame) => this.#tell(frame));
    }
    return this.#told;
  }

  #add(frame: Session): Promise<unknown> {
    this.#frames.add(frame);
    return this.#tell(frame).catch(ignoreGone);
  }

  #tell(frame: Session): Promise<unknown> {
    return frame.send('Page.setInterceptFileChooserDialog', { enabled: this.#keepsFilesAway });
  }

  /** Settles when all that the page has asked for before this is known. One that leaves answers only from where it goes. */
  async #answers(): Promise<void> {
    const ask = (frame: Session) => frame.send('Runtime.evaluate', { expression: '0' });
    await this.#each(ask);
    await this.#leaving;
    if (this.#frames.has(this.#page)) await ask(this.#page).catch(ignoreGone);
  }

  #each(ask: (frame: Session) => Promise<unknown>): Promise<unknown> {
    const asked = Array.from(this.#frames, (frame) => {
      const answer = ask(frame).catch(ignoreGone);
      return frame === this.#page ? answer : Promise.race([answer, wait(FRAME_ANSWERS_MS, undefined, { ref: false })]);
    });
    return Promise.all(asked);
  }

  /**
   * For a frame, too, the browser starts the mail program without a question. But first it looks for that program, and
   * then no longer starts it for a frame that has gone.
   */
  #keepFromMail(frameId: string): void {
    const remove = async (around: Session) => {
      const { backendNodeId } = await around.send('DOM.getFrameOwner', { frameId });
      const { objectId } = (await around.send('DOM.resolveNode', { backendNodeId })).object;
      await around.send('Runtime.callFunctionOn', { objectId, functionDeclaration: 'function () { this.remove(); }' });
    };
    for (const around of this.#frames) remove(around).catch(() => {}); // most don't hold it
  }

  /**
   * A PDF prints without a question: its dialog can only be ended once it is there. It takes no order to close before it
   * is ready to print, but goes with its page.
   */
  #closePrintDialog(): void {
    const { browser } = this.#connection;
    const opened = new Set<string>();
    const notice = ({ targetInfo }: Protocol.Target.TargetCreatedEvent) => void opened.add(targetInfo.targetId);
    const look = ({ targetInfo: { targetId, url } }: Protocol.Target.TargetInfoChangedEvent) => {
      if (!opened.has(targetId) || !url.startsWith('chrome://print') || ended.has(targetId)) return;
      browser.off('Target.targetInfoChanged', look);
      this.#end(targetId);
    };
    browser.on('Target.targetCreated', notice);
    browser.on('Target.targetInfoChanged', look);
    setTimeout(() => browser.off('Target.targetCreated', notice), PRINT_FOLLOWS_MS).unref();
    setTimeout(() => browser.off('Target.targetInfoChanged', look), PRINT_LOADS_MS).unref();
  }

  /** What ran before the frame was watched can print unnoticed. But the browser halts its timers meanwhile. */
  #watchStandstill(frame: Session): void {
    const { browser } = this.#connection;
    const look = ({ targetInfo: { targetId, url } }: Protocol.Target.TargetInfoChangedEvent) => {
      if (url.startsWith('chrome://print')) void this.#endIfStill(frame, targetId);
    };
    browser.on('Target.targetInfoChanged', look);
    frame.on('detached', () => browser.off('Target.targetInfoChanged', look));
  }

  async #endIfStill(frame: Session, printDialog: string): Promise<void> {
    if (this.mayOpen || ended.has(printDialog)) return;
    const expression = 'new Promise((done) => setTimeout(done))';
    const answer = frame.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(ignoreGone);
    const isStill = await Promise.race([answer.then(() => false), wait(STANDS_STILL_MS, true, { ref: false })]);
    if (isStill && !ended.has(printDialog)) this.#end(printDialog);
  }

  #end(printDialog: string): void {
    ended.add(printDialog);
    const end = async () => (await this.#connection.attach(printDialog)).send('Page.crash');
    end().catch(ignoreGone);
    const now = Date.now();
    this.#prints = [...this.#prints.filter((at) => now - at < PRINTS_WITHIN_MS), now];
    if (this.#prints.length < TOO_MANY_PRINTS) return;
    this.#prints = [];
    this.#page.send('Page.crash').catch(ignoreGone);
  }
}
