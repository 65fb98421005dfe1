import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';
import type { Writer } from './hands.ts';

/** A file from a page, which the browser saves where the person's system keeps downloads, under a name that is free. */
export interface Download {
  id: string;
  name: string;
  state: 'running' | 'saved' | 'canceled' | 'failed';
  received: number;
  /** In bytes, as `received`. 0 while it is not known. */
  total: number;
  /** Where it lies, once it is saved. */
  file: string | null;
}

/** Tells of one download until it has ended, also when its page is gone by then. */
const followDownload = (
  browser: Session,
  { guid, suggestedFilename }: Protocol.Page.DownloadWillBeginEvent,
  tell: (download: Download) => void,
): { cancel: () => Promise<void> } => {
  let download: Download = { id: guid, name: suggestedFilename, state: 'running', received: 0, total: 0, file: null };
  let isCanceled = false;
  const change = (now: Partial<Download>) => tell((download = { ...download, ...now }));
  const follow = (progress: Protocol.Browser.DownloadProgressEvent) => {
    if (progress.guid !== guid) return;
    const { receivedBytes: received, totalBytes: total, filePath: file = null } = progress;
    if (progress.state === 'inProgress') return change({ received, total });
    end();
    if (progress.state === 'completed') change({ state: 'saved', received, total, file });
    else change({ state: isCanceled ? 'canceled' : 'failed' });
  };
  const fail = () => {
    end();
    change({ state: 'failed' });
  };
  const end = () => {
    browser.off('Browser.downloadProgress', follow);
    browser.off('detached', fail);
  };
  browser.on('Browser.downloadProgress', follow);
  browser.on('detached', fail);
  change({});
  return {
    async cancel() {
      isCanceled = true;
      await browser.send('Browser.cancelDownload', { guid });
    },
  };
};

/** The files that a page gives to save, and whose step has asked for each. */
export class Downloads {
  /** Who has pressed something in the page last, or has sent it where it is. Undefined while nobody has. */
  hand: Writer | undefined;
  /** Without it, the page saves nothing. */
  mayBegin: ((url: string, asker: Writer | undefined) => boolean) | undefined;
  /** By frame: whose step has sent it to its next document, and that one's address once it answers. */
  readonly #askers = new Map<string, { hand: Writer | undefined; url?: string }>();
  readonly #running = new Map<string, { cancel: () => Promise<void> }>();
  readonly #browser: Session;
  readonly #tell: (download: Download) => void;

  constructor(browser: Session, tell: (download: Download) => void) {
    this.#browser = browser;
    this.#tell = tell;
  }

  /** Whose step has asked for this file. A server can take long to give it, and others have pressed something since. */
  askerOf(fileUrl: string): Writer | undefined {
    const asker = [...this.#askers.values()].find(({ url }) => url === fileUrl);
    return asker ? asker.hand : this.hand;
  }

  /** A frame is on its way to its next document, which may turn out to be a file. */
  asked(frameId: string): void {
    this.#askers.set(frameId, { hand: this.hand });
  }

  answered(frameId: string, url: string): void {
    Object.assign(this.#askers.get(frameId) ?? {}, { url });
  }

  /** The frame has a page now. What is saved from there, as with a PDF's own button, is asked for anew. */
  shown(frameId: string): void {
    this.#askers.delete(frameId);
  }

  forgetAskers(): void {
    this.#askers.clear();
  }

  /** What comes of it from now on is nobody's wish. */
  forgetHand(): void {
    this.hand = undefined;
    this.forgetAskers();
  }

  vet(url: string): boolean {
    const mayBegin = this.mayBegin?.(url, this.askerOf(url)) ?? false;
    if (!mayBegin) this.#forgetAsker(url); // nothing comes of it any more
    return mayBegin;
  }

  follow(begun: Protocol.Page.DownloadWillBeginEvent): void {
    // The button of the browser's own PDF viewer asks nobody, and opens a dialog soon after.
    const asker = this.askerOf(begun.url);
    const mayBegin = this.mayBegin && (asker === 'person' || this.mayBegin(begun.url, asker));
    this.#forgetAsker(begun.url);
    if (!mayBegin) return void this.#browser.send('Browser.cancelDownload', { guid: begun.guid }).catch(ignoreGone);
    const tell = (download: Download) => {
      if (download.state !== 'running') this.#running.delete(download.id);
      this.#tell(download);
    };
    this.#running.set(begun.guid, followDownload(this.#browser, begun, tell));
  }

  async cancel(id: string): Promise<void> {
    await this.#running.get(id)?.cancel();
  }

  /** The next wish for the same file is somebody's own. */
  #forgetAsker(fileUrl: string): void {
    for (const [frame, { url }] of this.#askers) if (url === fileUrl) this.#askers.delete(frame);
  }
}
