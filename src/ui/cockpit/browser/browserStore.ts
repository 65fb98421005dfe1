import type { BrowserAnnotateState } from '@halvek/shared/domain/browserAnnotation';
import { create } from 'zustand';

interface BrowserPanes {
  byPane: Readonly<Record<string, BrowserAnnotateState>>;
  apply: (state: BrowserAnnotateState) => void;
  drop: (paneId: string) => void;
}

/** The page of each browser pane, and the comments on it. */
export const useBrowser = create<BrowserPanes>()((set) => ({
  byPane: {},
  apply: (state) => set(({ byPane }) => ({ byPane: { ...byPane, [state.paneId]: state } })),
  drop: (paneId) =>
    set(({ byPane }) => {
      const { [paneId]: _, ...rest } = byPane;
      return { byPane: rest };
    }),
}));

export const useBrowserState = (paneId: string): BrowserAnnotateState | undefined =>
  useBrowser((state) => state.byPane[paneId]);

let holders = 0;
let stopListening = () => {};

/** All browser panes share one listener, which ends with the last of them. */
export const subscribeBrowser = (): (() => void) => {
  holders += 1;
  if (holders === 1) stopListening = evu.browser.onAnnotateState((state) => useBrowser.getState().apply(state));
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    holders -= 1;
    if (holders === 0) stopListening();
  };
};
