import type { StateContext } from './context.ts';
import type { SaveQueue } from './saveQueue.ts';

/** One step's failure must not cost the others, least of all the last save. */
const attempt = async (name: string, step: () => unknown) => {
  try {
    await step();
  } catch (error) {
    console.error(`[state] shutdown, ${name}:`, error);
  }
};

export const shutdown = async ({ state, store, repo, panes }: StateContext, saves: SaveQueue): Promise<void> => {
  saves.flush(); // first: the process may be ended before the last step
  await attempt('voice', () => state.halvekRealtime?.shutdown());
  await attempt('assistant', () => state.halvek?.shutdown());
  await attempt('panes', () => panes.closeAll());
  saves.cancel();
  repo.save(store.snapshot, 'all');
};
