import type { EvolutionView } from '../state/evolutionFeed/attach.ts';
import type { EvidenceCollector } from './evidence/collector.ts';
import type { Lineages } from './evidence/lineage.ts';
import type { Ledger } from './service/ledger.ts';
import type { EvolutionRepository } from './store/repository.ts';

/** What the service and the engine work with. */
export interface EvolutionContext extends EvolutionView {
  repo: EvolutionRepository;
  ledger: Ledger;
  lineages: Lineages;
  collector: Pick<EvidenceCollector, 'flush' | 'setFeedback'>;
}
