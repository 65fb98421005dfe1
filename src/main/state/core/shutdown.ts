import type { WholeContext } from './context.ts';
import type { SaveQueue } from './saveQueue.ts';

/** How long a quit waits for the maestros' programs. */
export const MAESTRO_SHUTDOWN_WAIT_MS = 2000;

/** One step's failure must not cost the others, least of all the last save. */
const attempt = async (name: string, step: () => unknown) => {
  try {
    await step();
  } catch (error) {
    console.error(`[state] shutdown, ${name}:`, error);
  }
};

/** What changes on the way is saved as ever, so that a process ended before the last step loses next to nothing. */
export const shutdown = async ({ state, store, repo, panes }: WholeContext, saves: SaveQueue): Promise<void> => {
  saves.flush();
  for (const clock of [state.watchdog, state.qaRecovery, state.missionUsageSampler]) {
    await attempt('clocks', () => clock?.stop());
  }
  await attempt('mission timers', () => state.missions.clearAllTimers());
  await attempt('maestros', () => state.maestros.stopAllMaestros(MAESTRO_SHUTDOWN_WAIT_MS));
  await attempt('voice', () => state.halvekRealtime?.shutdown());
  await attempt('assistant', () => state.halvek?.shutdown());
  state.evoHook((evidence) => evidence.flush());
  await attempt('panes', () => panes.closeAll());
  state.evoHook((evidence) => evidence.flush()); // a closing pane still reports its last turn
  state.evolutionFeed.cancelPushes();
  saves.cancel();
  await attempt('last save', () => repo.save(store.snapshot, 'all'));
};
