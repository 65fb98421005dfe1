/** The screens that installed plug-ins bring along. */
import type { PluginViewState } from '@halvek/shared/domain/plugin';
import type { WindowPushes } from '@halvek/shared/ipc/pushes';
import { create } from 'zustand';

interface PluginViews {
  views: PluginViewState[];
  setAll: (views: PluginViewState[]) => void;
  /** Takes one view as it is now, or the end of all views of a plug-in. */
  apply: (change: WindowPushes['plugins:viewState']) => void;
}

export const usePluginViews = create<PluginViews>()((set) => ({
  views: [],
  setAll: (views) => set({ views }),
  apply: (change) =>
    set(({ views }) => {
      if ('removed' in change) return { views: views.filter(({ pluginId }) => pluginId !== change.pluginId) };
      const place = views.findIndex(({ pluginId, viewId }) => pluginId === change.pluginId && viewId === change.viewId);
      return { views: place < 0 ? [...views, change] : views.with(place, change) };
    }),
}));

/** The views of a disabled plug-in stay away; others that can't open now are there, and say why. */
export const selectShownViews = ({ views }: Pick<PluginViews, 'views'>): PluginViewState[] =>
  views.filter(({ reason }) => reason !== 'disabled');

export const subscribePluginViews = (): (() => void) => {
  const { setAll, apply } = usePluginViews.getState();
  let stopped = false;
  const end = evu.plugins.onViewState(apply);
  evu.plugins.views().then(
    ({ views }) => {
      if (!stopped) setAll(views);
    },
    (error: unknown) => console.error(error), // the pushes go on
  );
  return () => {
    stopped = true;
    end();
  };
};
