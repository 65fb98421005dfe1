import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { evolutionHandlers } from '../../evolution/handlers.ts';
import { evolutionRuntimeFromEnv } from '../../evolution/runtime/choose.ts';
import { startEvolution } from '../../evolution/start.ts';
import { evolutionTools } from '../../evolution/tools.ts';
import type { AppState } from '../../state/index.ts';

interface EvolutionOptions {
  state: AppState;
  db: DatabaseSync;
  folder: string;
  env: NodeJS.ProcessEnv;
}

/** How the agents' work turns out, and better versions of them. */
export const wireEvolution = async ({ state, db, folder, env }: EvolutionOptions) => {
  const scratchDir = path.join(folder, 'evolution-tmp');
  await rm(scratchDir, { recursive: true, force: true }).catch((error) =>
    console.warn('[evolution] the turns of the last run were not removed:', error),
  );
  const ending = new AbortController();
  const { signal } = ending;
  const makeRuntime = await evolutionRuntimeFromEnv({ env, scratchDir, signal }).catch((error: Error) => {
    console.error('[evolution] engine runtime refused:', error.message);
    return null;
  });
  const { collector, load } = state.attachEvolution((view) => startEvolution(view, { db, makeRuntime, signal }));
  state.evoHook(() => collector.settleOrphans());

  const engine = async () => (await load()).engine;
  return {
    handlers: evolutionHandlers(load, state),
    tools: evolutionTools(engine),
    profiles: { overlayForPane: async (paneId: string) => (await engine())?.overlayForPane(paneId) ?? null },
    stop: async () => {
      ending.abort();
      await load.ifMade()?.whenIdle();
    },
  };
};
