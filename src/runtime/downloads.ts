import type { Protocol } from 'devtools-protocol';
import type { Session } from './connection.ts';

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
export const followDownload = (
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
