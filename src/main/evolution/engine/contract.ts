import type { EvolutionContext } from '../contract.ts';
import type { EvolutionRuntime } from '../runtime/contract.ts';
import type { Actions } from '../service/actions.ts';
import type { Jobs } from './jobs.ts';

export interface EngineContext extends EvolutionContext {
  runtime: EvolutionRuntime;
  actions: Actions;
  jobs: Jobs;
  /** The end of the app. */
  signal: AbortSignal;
}
