import type { PageQuestion } from '@halvek/shared/domain/browserAnnotation';
import {
  ACCOUNT_WINDOW_PAGE,
  type AccountWindowState,
  PageAnswer,
  PageDownloadRequest,
  PageMove,
  PagePlace,
} from '@halvek/shared/ipc/accountWindow';
import { ignoreGone } from '../../runtime/commandError.ts';
import type { Rect } from '../../runtime/view.ts';
import type { Window, WindowOptions } from '../../runtime/window.ts';
import { windowControls } from '../../runtime/windowControls.ts';
import { inTurn } from '../common/inTurn.ts';
import { currentLanguage } from '../common/sentences.ts';
import type { PageDownloads } from './downloads.ts';
import { say } from './texts.ts';

/** The same for a person who shows a task and for the bot that repeats it: many a menu folds in a narrower page. */
const SIZE = { width: 1280, height: 860 };
const TITLE_BAR = 36;

export type OpenWindow = (options: WindowOptions) => Promise<Window>;

/** The web page that such a window is around. Its owner adds the view to the window. */
export interface FramedPage {
  /** Of what the window shows: not of what it was sent to, and may never get. */
  readonly address: string;
  readonly canGoBack: boolean;
  readonly question: PageQuestion | null;
  readonly downloads: PageDownloads;
  place(bounds: Rect, visible: boolean): void;
  move(way: 'back' | 'reload'): Promise<unknown>;
  answer(questionId: number, accept: boolean, text?: string): Promise<void>;
  /** Asks the person first when text in the page is not saved. */
  mayClose(): Promise<boolean>;
}

export interface AccountWindow {
  window: Window;
  /** Call it when the page's address, question or downloads have changed. */
  show: () => void;
}

/** A window with a title bar of ours, which names the account and the true address, above one web page. */
export const openAccountWindow = async (
  openWindow: OpenWindow,
  page: FramedPage,
  label: () => string,
  isRecording = false,
): Promise<AccountWindow> => {
  const state = (): AccountWindowState => ({
    label: label(),
    isRecording,
    url: page.address,
    canGoBack: page.canGoBack,
    question: page.question,
    downloads: page.downloads.list,
    locale: currentLanguage(),
  });
  const close = async (window: Window) => {
    if (await page.mayClose()) await window.close();
  };
  const closing = (window: Window) => void close(window).catch(ignoreGone);
  const answer: WindowOptions['answer'] = (window, channel, input) => {
    if (channel === 'accountWindow:state') return state();
    if (channel === 'accountWindow:place') return page.place(PagePlace.parse(input), true);
    if (channel === 'accountWindow:move') return page.move(PageMove.parse(input));
    if (channel === 'window:close') return close(window);
    if (channel === 'accountWindow:download') {
      const { id, action } = PageDownloadRequest.parse(input);
      return page.downloads.act(id, action);
    }
    if (channel !== 'accountWindow:answer') return windowControls[channel]?.(window);
    const { questionId, accept, text } = PageAnswer.parse(input);
    return page.answer(questionId, accept, text);
  };

  page.place({ x: 0, y: TITLE_BAR, width: SIZE.width, height: SIZE.height - TITLE_BAR }, true);
  // The UI's server holds back the document of one opening window at a time.
  const options = { page: ACCOUNT_WINDOW_PAGE, bounds: SIZE, answer, closing, uninvited: !isRecording };
  const window = await inTurn('a new window', () => openWindow(options));
  if (window.closed) throw new Error(say('windowGone'));
  window.on('state', ({ maximized }) => window.push('window:state', { maximized }));
  // Either takes the view with it.
  for (const event of ['crashed', 'loaded'] as const) window.on(event, () => void window.close().catch(() => {}));
  return { window, show: () => window.push('accountWindow:state', state()) };
};
