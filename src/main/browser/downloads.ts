import path from 'node:path';
import { isDocumentFile, type PageDownload, type PageDownloadAction } from '@halvek/shared/domain/pageDownload';
import { ignoreGone } from '../../runtime/commandError.ts';
import type { Download } from '../../runtime/downloads.ts';
import { openPath } from '../../runtime/openExternal.ts';
import type { Writer } from '../../runtime/hands.ts';
import type { View } from '../../runtime/view.ts';
import { say } from './texts.ts';

/** "Download all" gives several. Beyond that, a page would fill the person's disk by itself. */
const MOST_PER_PRESS = 10;
/** Many a page begins its download as soon as it is open. */
const MOST_PER_ADDRESS = 1;
const MOST_SHOWN = 10;

const nameIn = (url: string): string => {
  const { protocol = '', pathname = '' } = URL.parse(url) ?? {};
  return (protocol.startsWith('http') && pathname.split('/').at(-1)) || '';
};

/** What a page gives the person to save, and what becomes of it. An agent can save nothing. */
export class PageDownloads {
  /** The oldest first. */
  list: readonly PageDownload[] = [];
  /** An agent has pressed what gives a file, since it was last told. */
  agentWants = false;
  readonly #files = new Map<string, string>();
  readonly #changed: () => void;
  readonly #notify: ((text: string) => void) | undefined;
  /** The page that is led elsewhere now. */
  page: View | undefined;
  /** By download. */
  readonly #pages = new Map<string, View>();
  /** So many more may come of the person's last step. */
  #left = 0;

  /** `notify` tells what has become of a download whose page the person has closed meanwhile. */
  constructor(changed: () => void, notify?: (text: string) => void) {
    this.#changed = changed;
    this.#notify = notify;
  }

  readonly mayBegin = (url: string, asker: Writer | undefined): boolean => {
    if (asker === 'person' && this.#left-- > 0) return true;
    this.agentWants ||= asker === 'agent';
    this.#show({ id: 'refused', name: nameIn(url), state: 'refused', received: 0, total: 0, folder: '', opens: false });
    return false;
  };

  /** The page goes to an address that one of the two has chosen. */
  sentBy(hand: Writer): void {
    if (this.page) this.page.downloads.hand = hand;
    this.#left = Math.max(this.#left, MOST_PER_ADDRESS);
  }

  /** The agent hears that its address is a file. The browser may ask about that before or after. */
  agentKnows(): void {
    this.agentWants = false;
    this.page?.downloads.forgetHand();
  }

  follow(view: View): void {
    this.page ??= view;
    for (const event of ['clicked', 'typed'] as const) view.on(event, () => (this.#left = MOST_PER_PRESS));
    view.on('download', ({ file, ...download }: Download) => {
      this.#pages.set(download.id, view);
      if (file) this.#files.set(download.id, file);
      const saved = file ? { name: path.basename(file), folder: path.dirname(file), opens: isDocumentFile(file) } : {};
      this.#show({ ...download, folder: '', opens: false, ...saved });
      if (!view.closed) return;
      if (file) this.#notify?.(say('downloaded', { name: path.basename(file), folder: path.dirname(file) }));
      else if (download.state === 'failed') this.#notify?.(say('notDownloaded', { name: download.name }));
    });
  }

  async act(id: string, action: PageDownloadAction): Promise<void> {
    const download = this.list.find((one) => one.id === id);
    const file = this.#files.get(id);
    if (!download) return;
    if (action === 'cancel') return this.#pages.get(id)?.downloads.cancel(id).catch(ignoreGone); // it has just ended
    if (action === 'dismiss') {
      this.list = this.list.filter((one) => one !== download);
      return this.#changed();
    }
    if (!file || (action === 'open' && !download.opens)) return;
    openPath(action === 'open' ? file : path.dirname(file)).catch((error: unknown) => {
      console.warn('[browser]', error);
      // Some openers end only with the program: the person may have closed the line by then.
      if (this.list.includes(download)) this.#show({ ...download, state: 'unopened' });
    });
  }

  #show(download: PageDownload): void {
    const isKnown = this.list.some(({ id }) => id === download.id);
    const oldest = this.list.length >= MOST_SHOWN && this.list.find(({ state }) => state !== 'running');
    this.list = isKnown
      ? this.list.map((one) => (one.id === download.id ? download : one))
      : [...this.list.filter((one) => one !== oldest && one.state !== 'refused'), download];
    this.#changed();
  }
}
