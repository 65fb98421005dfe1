import type { Pane } from '@halvek/shared/domain/pane';
import { create } from 'zustand';
import { useApp } from './app.ts';

/** What the person is asked, until they have answered. */
export interface UnsavedPages {
  titles: string[];
  answer: (mayGo: boolean) => void;
}

export const useUnsavedPages = create<{ asked: UnsavedPages | null }>()(() => ({ asked: null }));

/** False when the person keeps text that the app's end would cost. A main process that cannot tell holds up nobody. */
export const mayEndApp = (): Promise<boolean> => mayClosePanes(() => true).catch(() => true);

export const closeWindow = async (): Promise<void> => {
  if (await mayEndApp()) evu.window.close();
};

/** Asks the person first when text in a web page of these panes is not saved. False when they stay. */
export const mayClosePanes = async (isClosing: (pane: Pane) => boolean): Promise<boolean> => {
  const pages = useApp.getState().panes.filter((pane) => pane.engine === 'browser' && isClosing(pane));
  if (pages.length === 0) return true;
  const { titles } = await evu.browser.unsaved(pages.map(({ id }) => id));
  if (titles.length === 0) return true;
  useUnsavedPages.getState().asked?.answer(false);
  const { promise, resolve } = Promise.withResolvers<boolean>();
  useUnsavedPages.setState({ asked: { titles, answer: resolve } });
  return promise.finally(() =>
    useUnsavedPages.setState(({ asked }) => (asked?.answer === resolve ? { asked: null } : {})),
  );
};
