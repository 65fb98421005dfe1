import { isDeepStrictEqual } from 'node:util';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { setDiscoveredModels } from '@halvek/shared/domain/modelCatalog';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { StateContext } from '../core/context.ts';
import type { Discovery } from './index.ts';

/** Asks the ready CLIs which models the user's accounts have. */
export type ModelDiscoverer = (clis: readonly CliInfo[]) => Promise<AppSnapshot['discoveredModels']>;

/** Detection runs every half minute, and a discovery starts up to three programs. */
export const DISCOVERY_INTERVAL_MS = 600_000;

const discoveryKey = (clis: readonly CliInfo[]) =>
  clis
    .filter(isCliUsable)
    .map(({ adapter, version }) => `${adapter}@${version ?? '?'}`)
    .toSorted()
    .join('|');

export const createDiscovery = ({ store, now }: StateContext): Discovery => {
  const { snapshot } = store;
  let discover: ModelDiscoverer | null = null;
  let last = { key: '', at: 0 };
  setDiscoveredModels(snapshot.discoveredModels);

  const discovery: Discovery = {
    attachModelDiscovery(discoverer) {
      discover = discoverer;
      last = { key: '', at: 0 };
    },

    async refreshDiscoveredModels(clis, force = false) {
      if (!discover) return;
      const run = { key: discoveryKey(clis), at: now() };
      if (!force && run.key === last.key && run.at - last.at < DISCOVERY_INTERVAL_MS) return;
      last = run;
      const models = await discover(clis).catch(() => null); // the lists so far still serve
      if (models && run === last) discovery.setDiscoveredModels(models);
    },

    setDiscoveredModels(next) {
      if (isDeepStrictEqual(next, snapshot.discoveredModels)) return;
      snapshot.discoveredModels = structuredClone(next);
      setDiscoveredModels(snapshot.discoveredModels);
      store.changed({ show: ['discoveredModels'], save: {} });
    },

    setModelWindows(windows) {
      if (isDeepStrictEqual(windows, snapshot.modelWindows)) return;
      snapshot.modelWindows = { ...windows };
      store.changed({ show: ['modelWindows'], save: {} });
    },
  };
  return discovery;
};
