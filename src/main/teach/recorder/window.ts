import { setTimeout as wait } from 'node:timers/promises';
import type { Rect, View } from '../../../runtime/view.ts';
import { requestOf, type SentRequest } from '../../../runtime/sentRequests.ts';
import { watch } from '../../../runtime/watch.ts';
import { type FramedPage, openAccountWindow, type OpenWindow } from '../../browser/accountWindow.ts';
import { PageDownloads } from '../../browser/downloads.ts';
import { PageWindows } from '../../browser/pageWindows.ts';
import { profileOf } from '../../browser/profiles.ts';
import { parseRecorderMessage, type PersonInputKind, type StampedPageEvent } from './events.ts';
import { addDigestsScript, FLUSH_SCRIPT, TEACH_WORLD, teachRecordScript, usedFrameScript } from './script.ts';

/** The page may hang. */
const LAST_WORD_MS = 500;

export interface TeachRecorderOptions {
  accountId: string;
  startUrl: string;
  title: string;
  echo: () => { key: string; digests: string[] };
  onPage: (event: StampedPageEvent) => void;
  onNavigate: (at: number, url: string, isNewDocument: boolean) => void;
  onRequest: (request: SentRequest) => void;
  onInput: (at: number, kind: PersonInputKind) => void;
  /** By the person, by a crash or by `close`. */
  onClosed: () => void;
}

export interface TeachRecorderWindow {
  /** Reports what the page still holds back, then closes. Never fails. */
  close(): Promise<void>;
}

/** Ends when the start page has begun to load; one that cannot be loaded leaves the window open. */
export type TeachRecorder = (options: TeachRecorderOptions) => Promise<TeachRecorderWindow>;

const ignore = () => {};

/** A window in the account's own profile: the person is signed in there, and stays so when they sign in. */
export const windowTeachRecorder =
  (openWindow: OpenWindow, patienceMs = LAST_WORD_MS): TeachRecorder =>
  async (options) => {
    let bounds: Rect | undefined;
    let closing: Promise<void> | undefined;
    const windows = new PageWindows(
      (view, isInView) => view.place(bounds!, isInView),
      () => {
        options.onNavigate(Date.now(), windows.current!.url, true);
        show();
      },
    );
    const briefly = (work?: Promise<unknown>) =>
      Promise.race([work?.catch(ignore), wait(patienceMs, undefined, { ref: false })]);
    const hearLastWord = async (of: View) => {
      while (of.question) await of.answer(of.question.id, false); // a page that waits for the person tells nothing
      await of.run(FLUSH_SCRIPT, TEACH_WORLD);
    };
    const close = () =>
      (closing ??= (async () => {
        await briefly(Promise.all(windows.pages.map(hearLastWord)));
        await briefly(windows.current?.profile.saveCookies());
        await briefly(window.close());
      })());
    const move = async (way: 'back' | 'forward' | 'reload') => {
      if ((await windows.current?.[way]()) === false && way === 'back' && windows.canClose) await windows.close();
    };
    const page: FramedPage = {
      get address() {
        return windows.current?.url ?? '';
      },
      get canGoBack() {
        return windows.canClose || (windows.current?.canGoBack ?? false);
      },
      get question() {
        return windows.asking?.question ?? null;
      },
      downloads: new PageDownloads(() => show()),
      place(at) {
        bounds = at;
        windows.current?.place(at, true).catch(ignore);
      },
      move,
      answer: async (...answer) => windows.asking?.answer(...answer),
      async mayClose() {
        await close();
        return false; // it has done so
      },
    };
    const { window, show } = await openAccountWindow(openWindow, page, () => options.title, true);

    const listen = (view: View) => {
      page.downloads.follow(view);
      view.on('navigated', (url, sameDocument) => {
        if (view !== windows.current) return;
        options.onNavigate(Date.now(), url, !sameDocument);
        show();
      });
      view.on('question', show).on('history', show);
      view.on('steered', (way) => void move(way).catch(ignore));
      view.on('crashed', () => void close());
      return record(view, options);
    };
    try {
      const view = await window.addView({
        profile: profileOf(options.accountId),
        webOnly: true,
        mayDownload: page.downloads.mayBegin,
        allowNavigation(navigation) {
          if (navigation.opensWindow) options.onRequest(requestOf(navigation));
          return true;
        },
        opened(view) {
          windows.add(view);
          listen(view).catch(ignore);
          return true;
        },
      });
      windows.current = view;
      await listen(view);
      await view.place(bounds!, true);
      await view.focus();
      window.once('closed', options.onClosed);
      view.load(options.startUrl).catch(ignore);
    } catch (error) {
      await close();
      throw error;
    }
    return { close };
  };

/** Counts on from window to window, as the log does. */
let uses = 0;

const record = async (view: View, { echo, onPage, onInput, onRequest }: TeachRecorderOptions) => {
  const mask = () => view.run(addDigestsScript(echo().digests), TEACH_WORLD).catch(ignore);
  view.on('navigated', (_url, sameDocument) => void (sameDocument || mask()));
  view.on('usedFrame', (how, place, count) => {
    onPage({ at: Date.now(), url: view.url, event: { t: 'frame', how, place, use: ++uses } });
    view.run(usedFrameScript(place, count, uses), TEACH_WORLD).catch(ignore);
  });
  await watch(view, {
    world: TEACH_WORLD,
    script: teachRecordScript(echo().key),
    onRequest,
    onReport(text) {
      const event = parseRecorderMessage(text);
      if (event?.t === 'input') onInput(Date.now(), event.kind);
      else if (event) onPage({ at: Date.now(), url: view.url, event });
    },
  });
  await mask(); // a new window can show something already
};
