/** How much of each agent CLI's subscription is used, as the main process last read it. */
import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import { create } from 'zustand';

interface CliUsage {
  providers: ProviderSubscriptionUsage[];
  receivedAt: number;
  loaded: boolean; // a list has come, or could not be had
  refreshing: boolean;
  apply: (providers: ProviderSubscriptionUsage[]) => void;
  /** Takes what the main process knows; it reads nothing anew. */
  load: () => Promise<void>;
  /** Has every provider read again. */
  refresh: () => Promise<void>;
}

export const useCliUsage = create<CliUsage>()((set, get) => ({
  providers: [],
  receivedAt: 0,
  loaded: false,
  refreshing: false,
  apply: (providers) => set({ providers, receivedAt: Date.now(), loaded: true }),
  load: async () => {
    try {
      get().apply(await evu.app.subscriptionUsage());
    } catch {
      set({ loaded: true }); // the next push brings the list
    }
  },
  refresh: async () => {
    if (get().refreshing) return;
    set({ refreshing: true });
    try {
      get().apply(await evu.app.subscriptionUsageRefresh());
    } catch (error) {
      console.error(error); // the last readings stay, and say how old they are
    } finally {
      set({ refreshing: false });
    }
  },
}));

export const useCliUsageProviders = () => useCliUsage((state) => state.providers);
export const useCliUsageLoaded = () => useCliUsage((state) => state.loaded);
export const useCliUsageRefreshing = () => useCliUsage((state) => state.refreshing);

/** Keeps the usage current; returns what ends it. */
export const subscribeCliUsage = (): (() => void) => {
  const { apply, load } = useCliUsage.getState();
  const end = evu.app.onSubscriptionUsageChanged(apply);
  void load();
  return end;
};
