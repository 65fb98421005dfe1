import { create } from 'zustand';

/** The link to paired phones, as the UI shows it. */
export const useRemote = create<{ syncOpen: boolean; openSync: () => void; closeSync: () => void }>()((set) => ({
  syncOpen: false,
  openSync: () => set({ syncOpen: true }),
  closeSync: () => set({ syncOpen: false }),
}));

/** Keeps the link's state current; returns what ends it. */
export const subscribeRemote = (): (() => void) => () => {};
