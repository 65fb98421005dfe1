import { SECURITY_AGENT_ID } from '@halvek/shared/domain/board';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { Pane } from '@halvek/shared/domain/pane';
import type { Agent } from '@halvek/shared/domain/squad';
import { agentById } from '../../catalogue/agents.ts';
import { CATALOG } from '../../catalogue/catalogue.ts';
import type { ProjectMemoryService } from '../../project/memory/service.ts';
import type { StateContext } from '../core/context.ts';
import type { EvolutionChange } from './changes.ts';
import type { EvidencePort, EvolutionEnginePort, EvolutionServicePort } from './ports.ts';
import type { BenchmarkTask } from './taskOf.ts';

/** What all three are given. */
interface View {
  agentById(id: string): Agent | undefined;
  onChanged(change: EvolutionChange): void;
}

export interface EvidenceView extends View {
  /** The agents that review the work of others. */
  gateAgentIds: ReadonlySet<string>;
  enabled(): boolean;
  paneById(paneId: string): Pane | null;
  /** Of the column that holds the card. */
  cardRole(cardId: string): BoardColumnRole | null;
  onSettled(execution: AgentExecution): void;
}

export interface ServiceView<Collector> extends View {
  collector: Collector;
  settings(): EvolutionSettings;
  /** Keeps what promotions and rollbacks have taught. */
  projectMemory(workspaceId: string): ProjectMemoryService | null;
}

export interface EngineView<Collector, Service> extends View {
  collector: Collector;
  service: Service;
  settings(): EvolutionSettings;
  taskOf(cardId: string): BenchmarkTask | null;
  knownSkills: readonly string[];
  paneById(paneId: string): Pane | null;
  gateAgentOf: Readonly<Record<'qa' | 'security', string>>;
  untrackedAgentIds: readonly string[];
}

/** Makes each object of agent evolution from what the state lets it see; its store and runtime are the maker's own. */
export interface EvolutionMakers<Collector, Service, Engine> {
  collector(view: EvidenceView): Collector;
  service(view: ServiceView<Collector>): Service;
  /** Absent: agents are observed, but not analysed. */
  engine?(view: EngineView<Collector, Service>): Engine;
}

const gateAgentOf = { qa: 'reviewer', security: SECURITY_AGENT_ID };
const untrackedAgentIds = ['maestro', 'halvek'];

export const createEvolutionAttachment =
  ({ state, store }: StateContext) =>
  <
    Collector extends EvidencePort,
    Service extends EvolutionServicePort & { attachEngine(engine: Engine): void },
    Engine extends EvolutionEnginePort,
  >(
    make: EvolutionMakers<Collector, Service, Engine>,
  ): { collector: Collector; service: Service; engine: Engine | null } => {
    const { snapshot } = store;
    const view: View = { agentById, onChanged: (change) => state.evolutionFeed.pushEvolutionChanged(change) };
    const settings = () => snapshot.settings.evolution;
    const paneById = (paneId: string) => state.panes.findPane(paneId) ?? null;

    const collector = make.collector({
      ...view,
      gateAgentIds: new Set(Object.values(gateAgentOf)),
      enabled: () => settings().enabled,
      paneById,
      cardRole: (cardId) => {
        const card = state.board.findBoardCard(cardId);
        const column = snapshot.boardColumns.find(({ id }) => id === card?.columnId);
        return column ? columnRole(column) : null;
      },
      onSettled: (execution) => state.evolutionEngine?.onExecutionSettled(execution),
    });
    const service = make.service({
      ...view,
      collector,
      settings,
      projectMemory: (workspaceId) => state.memory.projectMemory(workspaceId),
    });
    const engine =
      make.engine?.({
        ...view,
        collector,
        service,
        settings,
        taskOf: (cardId) => state.evolutionFeed.evolutionTaskOf(cardId),
        knownSkills: [
          ...new Set([...CATALOG.skills.map(({ id }) => id), ...CATALOG.agents.flatMap(({ skills }) => skills)]),
        ],
        paneById,
        gateAgentOf,
        untrackedAgentIds,
      }) ?? null;
    if (engine) service.attachEngine(engine);

    state.evidence = collector;
    state.evolutionService = service;
    state.evolutionEngine = engine;
    return { collector, service, engine };
  };
