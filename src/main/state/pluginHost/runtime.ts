import type { StateContext } from '../core/context.ts';

/** Brings a plug-in's programs or views in line with its record. */
export interface PluginReconciler {
  reconcilePlugin(pluginId: string): unknown;
}

export interface PluginRuntime {
  /** Starts or ends the plug-in's programs and views as its record now asks. Never fails. */
  reconcilePluginRuntime(pluginId: string): Promise<void>;
}

export const createPluginRuntime = ({ state }: StateContext<'integrations' | 'pluginViews'>): PluginRuntime => {
  const attempt = async (what: string, reconcile: () => unknown) => {
    try {
      await reconcile();
    } catch (error) {
      console.error(`[plugins] ${what} reconcile failed:`, error);
    }
  };
  return {
    async reconcilePluginRuntime(pluginId) {
      await Promise.all([
        attempt('integrations', () => state.integrations?.reconcilePlugin(pluginId)),
        attempt('views', () => state.pluginViews?.reconcilePlugin(pluginId)),
      ]);
    },
  };
};
