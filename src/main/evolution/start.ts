import type { DatabaseSync } from 'node:sqlite';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import { lazy } from '../common/lazy.ts';
import type { EvolutionView } from '../state/evolutionFeed/attach.ts';
import { EvidenceCollector } from './evidence/collector.ts';
import { createLineages } from './evidence/lineage.ts';
import type { EvolutionRuntime } from './runtime/contract.ts';
import { createLedger } from './service/ledger.ts';
import { createEvolutionRepository } from './store/repository.ts';

interface Options {
  db: DatabaseSync;
  /** null: there is none, and so no engine. */
  makeRuntime: (() => Promise<EvolutionRuntime>) | null;
  /** The end of the app. */
  signal: AbortSignal;
}

/** Evidence is collected from now on; the rest comes with the first `load`. */
export const startEvolution = (view: EvolutionView, { db, makeRuntime, signal }: Options) => {
  const repo = createEvolutionRepository(db);
  const ledger = createLedger(repo, view);
  const lineages = createLineages({ ...view, repo, ledger });
  const load = lazy(async () => {
    const [{ loadEvolution }, runtime = null] = await Promise.all([import('./load.ts'), makeRuntime?.()]);
    return loadEvolution({ ...view, repo, ledger, lineages, collector }, runtime, signal);
  });
  const onSettled = (row: AgentExecution): void => {
    if (!makeRuntime) return;
    load()
      .then(({ engine }) => signal.aborted || engine?.onExecutionSettled(row))
      .catch((error) => console.error('[evolution] settle listener failed:', error));
  };
  const collector: EvidenceCollector = new EvidenceCollector({ ...view, repo, ledger, lineages, onSettled });
  return { collector, service: ledger, hasEngine: makeRuntime !== null, repo, load };
};
