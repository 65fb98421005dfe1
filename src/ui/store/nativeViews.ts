/**
 * Web pages in panes and plug-in views lie above the UI: whatever opens over them would be covered. So every menu,
 * dialog and overlay that can open there hides them with `useSuspendNativeViews(open)`.
 */
import { useEffect, useId } from 'react';
import { create } from 'zustand';

interface NativeViewSuspension {
  holders: Readonly<Record<string, true>>;
  hold: (id: string) => void;
  release: (id: string) => void;
}

export const useNativeViewSuspension = create<NativeViewSuspension>()((set) => ({
  holders: {},
  hold: (id) => set((state) => (state.holders[id] ? state : { holders: { ...state.holders, [id]: true } })),
  release: (id) =>
    set((state) => {
      if (!state.holders[id]) return state;
      const { [id]: _, ...holders } = state.holders;
      return { holders };
    }),
}));

export const useSuspendNativeViews = (active: boolean): void => {
  const id = useId();
  useEffect(() => {
    if (!active) return;
    useNativeViewSuspension.getState().hold(id);
    return () => useNativeViewSuspension.getState().release(id);
  }, [active, id]);
};

/** Whether web pages have to hide now. */
export const useNativeViewsSuspended = (): boolean =>
  useNativeViewSuspension((state) => Object.keys(state.holders).length > 0);
