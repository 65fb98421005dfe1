import { setTimeout as wait } from 'node:timers/promises';
import { isWebUrl } from '@halvek/shared/domain/web/account';
import type { Rect, View } from '../../../runtime/view.ts';
import { type RequestChannel, watch } from '../../../runtime/watch.ts';
import { type FramedPage, openAccountWindow, type OpenWindow } from '../../browser/accountWindow.ts';
import { PageDownloads } from '../../browser/downloads.ts';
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
  onRequest: (at: number, method: string, url: string, channel: RequestChannel) => void;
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
    let view: View | undefined;
    let bounds: Rect | undefined;
    let closing: Promise<void> | undefined;
    const briefly = (work?: Promise<unknown>) =>
      Promise.race([work?.catch(ignore), wait(patienceMs, undefined, { ref: false })]);
    const hearLastWord = async (of: View) => {
      while (of.question) await of.answer(of.question.id, false); // a page that waits for the person tells nothing
      await of.run(FLUSH_SCRIPT, TEACH_WORLD);
    };
    const close = () =>
      (closing ??= (async () => {
        await briefly(view && hearLastWord(view));
        await briefly(view?.profile.saveCookies());
        await briefly(window.close());
      })());
    const page: FramedPage = {
      get address() {
        return view?.url ?? '';
      },
      get canGoBack() {
        return view?.canGoBack ?? false;
      },
      get question() {
        return view?.question ?? null;
      },
      downloads: new PageDownloads(() => show()),
      place(at) {
        bounds = at;
        view?.place(at, true).catch(ignore);
      },
      move: async (way) => view?.[way](),
      answer: async (...answer) => view?.answer(...answer),
      async mayClose() {
        await close();
        return false; // it has done so
      },
    };
    const { window, show } = await openAccountWindow(openWindow, page, () => options.title, true);

    try {
      view = await window.addView({
        profile: profileOf(options.accountId),
        webOnly: true,
        mayDownload: page.downloads.mayBegin,
      });
      page.downloads.follow(view);
      await follow(view, options);
      await view.place(bounds!, true);
      await view.focus();
    } catch (error) {
      await close();
      throw error;
    }
    view.on('navigated', show).on('question', show).on('history', show);
    view.on('steered', (way) => void view![way]().catch(ignore));
    view.on('crashed', () => void close());
    window.once('closed', options.onClosed);
    view.load(options.startUrl).catch(ignore);
    return { close };
  };

const follow = (view: View, { echo, onPage, onInput, onNavigate, onRequest }: TeachRecorderOptions) => {
  view.on('newWindow', (url) => void (isWebUrl(url) && view.load(url).catch(ignore)));
  view.on('navigated', (url, sameDocument) => {
    onNavigate(Date.now(), url, !sameDocument);
    if (!sameDocument) view.run(addDigestsScript(echo().digests), TEACH_WORLD).catch(ignore);
  });
  let uses = 0;
  view.on('usedFrame', (how, place, count) => {
    onPage({ at: Date.now(), url: view.url, event: { t: 'frame', how, place, use: ++uses } });
    view.run(usedFrameScript(place, count, uses), TEACH_WORLD).catch(ignore);
  });
  return watch(view, {
    world: TEACH_WORLD,
    script: teachRecordScript(echo().key),
    onRequest: (...request) => onRequest(Date.now(), ...request),
    onReport(text) {
      const event = parseRecorderMessage(text);
      if (event?.t === 'input') onInput(Date.now(), event.kind);
      else if (event) onPage({ at: Date.now(), url: view.url, event });
    },
  });
};
