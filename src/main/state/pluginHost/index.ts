import type { InstalledPlugin } from '@halvek/shared/domain/plugin';
import type { StateContext } from '../core/context.ts';
import { createPluginEvents, type PluginEvents } from './events.ts';
import { createPluginRecords, type PluginRecordStore } from './records.ts';
import { createPluginRuntime, type PluginRuntime } from './runtime.ts';

/** Records of installed plug-ins, the events that their programs hear, and their settings. */
export interface PluginHost extends PluginEvents, PluginRuntime {
  /** For the plug-in store, which keeps its records in the state. */
  readonly records: PluginRecordStore;
  /** Merged into those it has. Starting its programs anew is the caller's job. */
  setPluginSettings(pluginId: string, patch: Record<string, string>): InstalledPlugin;
}

export const createPluginHost = (
  ctx: StateContext<'integrations' | 'missions' | 'panes' | 'pluginViews' | 'workspaces'>,
): PluginHost => {
  const records = createPluginRecords(ctx);
  return {
    records,
    ...createPluginEvents(ctx),
    ...createPluginRuntime(ctx),
    setPluginSettings(pluginId, patch) {
      const record = records.require(pluginId);
      return records.upsert({ ...record, settings: { ...record.settings, ...patch } });
    },
  };
};
