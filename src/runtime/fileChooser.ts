import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Connection, Session } from './connection.ts';

export interface FileOffer {
  files: string[];
  /** Clicks what opens the chooser. */
  trigger: () => Promise<void>;
  /** Whether the frame with this address may have the files. */
  frameOk: (url: string) => boolean;
  /** How long the chooser gets to open after the click. */
  waitMs: number;
  /** Once it has fired, no file is handed over. */
  signal: AbortSignal;
}
export type FileOutcome = 'given' | 'no-chooser' | 'foreign-frame';

type Chooser = Protocol.Page.FileChooserOpenedEvent;

const frameUrlIn = ({ frame, childFrames = [] }: Protocol.Page.FrameTree, id: string): string | undefined =>
  frame.id === id ? frame.url : childFrames.map((child) => frameUrlIn(child, id)).find(Boolean);

/** Catches the file chooser of one page. Frames of other sites run in other processes: each is caught on its own. */
export class FileChooser {
  readonly #connection: Connection;
  readonly #page: Session;
  #opened: (chooser: Chooser | 'foreign') => void = () => {};
  #frames: Promise<unknown>[] = [];

  constructor(connection: Connection, page: Session) {
    this.#connection = connection;
    this.#page = page;
    page.on('Page.fileChooserOpened', (chooser) => this.#opened(chooser));
    page.on('Target.attachedToTarget', ({ sessionId }) => this.#watchFrame(sessionId));
  }

  async offer({ files, trigger, frameOk, waitMs, signal }: FileOffer): Promise<FileOutcome> {
    const page = this.#page;
    const opened = Promise.withResolvers<Chooser | 'foreign' | null>();
    this.#opened = opened.resolve;
    let timer: NodeJS.Timeout | undefined;
    try {
      await this.#intercept(page, true);
      for (const frame of this.#frames) await frame; // the list grows by the frames within
      await trigger();
      timer = setTimeout(opened.resolve, waitMs, null);
      const chooser = await opened.promise;
      if (chooser === 'foreign') return 'foreign-frame';
      if (chooser?.backendNodeId === undefined) return 'no-chooser';
      const url = frameUrlIn((await page.send('Page.getFrameTree')).frameTree, chooser.frameId);
      if (!url || !frameOk(url)) return 'foreign-frame';
      signal.throwIfAborted();
      await page.send('DOM.setFileInputFiles', { files, backendNodeId: chooser.backendNodeId });
      return 'given';
    } finally {
      clearTimeout(timer);
      this.#frames = [];
      await this.#intercept(page, false).catch(ignoreGone); // this lets go of the frames too
    }
  }

  #watchFrame(sessionId: string): void {
    const frame = this.#connection.adopt(sessionId);
    frame.on('Page.fileChooserOpened', () => this.#opened('foreign'));
    frame.on('Target.attachedToTarget', (inner) => this.#watchFrame(inner.sessionId));
    this.#frames.push(this.#intercept(frame, true).catch(ignoreGone));
  }

  async #intercept(session: Session, enabled: boolean): Promise<void> {
    const filter = enabled ? [{ type: 'iframe' }] : undefined;
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setInterceptFileChooserDialog', { enabled }),
      session.send('Target.setAutoAttach', {
        autoAttach: enabled,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter,
      }),
    ]);
  }
}
