import type { InstalledPlugin } from '@halvek/shared/domain/plugin';
import type { StateContext } from '../core/context.ts';
import { PluginError } from '../core/errors.ts';
import { say } from '../texts.ts';

/** The installed plug-ins, as the state keeps them. */
export interface PluginRecordStore {
  /** The live list. */
  list(): readonly InstalledPlugin[];
  /** Fails with "PLUGIN_NOT_FOUND". */
  require(pluginId: string): InstalledPlugin;
  upsert(record: InstalledPlugin): InstalledPlugin;
  /** False when there is no such record. */
  remove(pluginId: string): boolean;
}

export const createPluginRecords = ({ store }: StateContext): PluginRecordStore => {
  const { snapshot } = store;
  const find = (pluginId: string) => snapshot.plugins.findIndex((record) => record.pluginId === pluginId);
  const changed = () => store.changed({ show: ['plugins'], save: { plugins: 'all' } });
  return {
    list: () => snapshot.plugins,
    require(pluginId) {
      const record = snapshot.plugins[find(pluginId)];
      if (!record) throw new PluginError('PLUGIN_NOT_FOUND', say('pluginMissing', { pluginId }));
      return record;
    },
    upsert(record) {
      const at = find(record.pluginId);
      if (at < 0) snapshot.plugins.push(record);
      else snapshot.plugins[at] = record;
      changed();
      return record;
    },
    remove(pluginId) {
      const at = find(pluginId);
      if (at < 0) return false;
      snapshot.plugins.splice(at, 1);
      changed();
      return true;
    },
  };
};
