import type { Pane } from '@halvek/shared/domain/pane';
import { create } from 'zustand';
import { useApp } from './app.ts';

/** What the person is asked, until they have answered. */
export interface UnsavedPages {
  titles: string[];
  /** The names of files that are still being saved. */
  downloads: string[];
  answer: (mayGo: boolean) => void;
}

export const useUnsavedPages = create<{ asked: UnsavedPages | null }>()(() => ({ asked: null }));

/**
 * False when the person keeps text or a download that the app's end would cost. A main process that cannot tell holds up nobody.
 */
export const mayEndApp = (): Promise<boolean> =>
  ask(
    pagesOf(() => true),
    true,
  ).catch(() => true);

export const closeWindow = async (): Promise<void> => {
  if (await mayEndApp()) evu.window.close();
};

/** Asks the person first when text in a web page of these panes is not saved. False when they stay. */
export const mayClosePanes = async (isClosing: (pane: Pane) => boolean): Promise<boolean> => {
  const pages = pagesOf(isClosing);
  return pages.length === 0 || ask(pages, false);
};

const pagesOf = (isClosing: (pane: Pane) => boolean): string[] =>
  useApp.getState().panes.flatMap((pane) => (pane.engine === 'browser' && isClosing(pane) ? pane.id : []));

const ask = async (pages: string[], endsApp: boolean): Promise<boolean> => {
  const { titles, downloads: running } = await evu.browser.unsaved(pages);
  const downloads = endsApp ? running : []; // they outlive their page
  if (titles.length + downloads.length === 0) return true;
  useUnsavedPages.getState().asked?.answer(false);
  const { promise, resolve } = Promise.withResolvers<boolean>();
  useUnsavedPages.setState({ asked: { titles, downloads, answer: resolve } });
  return promise.finally(() =>
    useUnsavedPages.setState(({ asked }) => (asked?.answer === resolve ? { asked: null } : {})),
  );
};
