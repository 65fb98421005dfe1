import { SECURITY_AGENT_ID } from '@halvek/shared/domain/board';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { Pane } from '@halvek/shared/domain/pane';
import type { Agent } from '@halvek/shared/domain/squad';
import { agentById } from '../../catalogue/agents.ts';
import { CATALOG } from '../../catalogue/catalogue.ts';
import type { ProjectMemoryService } from '../../project/memory/service.ts';
import type { StateContext } from '../core/context.ts';
import type { EvolutionChange } from './changes.ts';
import type { EvidencePort, EvolutionServicePort } from './ports.ts';
import type { BenchmarkTask } from './taskOf.ts';

type Uses = 'board' | 'evidence' | 'evolutionFeed' | 'evolutionService' | 'hasEvolutionEngine' | 'memory' | 'panes';

/** What the state lets agent evolution see. */
export interface EvolutionView {
  now: () => number;
  settings: () => EvolutionSettings;
  agentById: (id: string) => Agent | undefined;
  /** The agents that review the work of others. */
  gateAgentOf: Readonly<Record<'qa' | 'security', string>>;
  knownSkills: readonly string[];
  paneById: (paneId: string) => Pane | null;
  /** The role of the column that holds the card. */
  cardRole: (cardId: string) => BoardColumnRole | null;
  taskOf: (cardId: string) => BenchmarkTask | null;
  /** Keeps what promotions and rollbacks have taught. */
  projectMemory: (workspaceId: string) => Pick<ProjectMemoryService, 'note'> | null;
  onChanged: (change: EvolutionChange) => void;
}

interface Observers {
  collector: EvidencePort;
  service: EvolutionServicePort;
  /** Without an engine, agents are observed, but not analysed. */
  hasEngine: boolean;
}

export const createEvolutionAttachment =
  ({ state, store: { snapshot }, now }: StateContext<Uses>) =>
  <Made extends Observers>(make: (view: EvolutionView) => Made): Made => {
    const made = make({
      now,
      settings: () => snapshot.settings.evolution,
      agentById,
      gateAgentOf: { qa: 'reviewer', security: SECURITY_AGENT_ID },
      knownSkills: [
        ...new Set([...CATALOG.skills.map(({ id }) => id), ...CATALOG.agents.flatMap(({ skills }) => skills)]),
      ],
      paneById: (paneId) => state.panes.findPane(paneId) ?? null,
      cardRole: (cardId) => {
        const card = state.board.findBoardCard(cardId);
        const column = snapshot.boardColumns.find(({ id }) => id === card?.columnId);
        return column ? columnRole(column) : null;
      },
      taskOf: (cardId) => state.evolutionFeed.evolutionTaskOf(cardId),
      projectMemory: (workspaceId) => state.memory.projectMemory(workspaceId),
      onChanged: (change) => state.evolutionFeed.pushEvolutionChanged(change),
    });
    state.evidence = made.collector;
    state.evolutionService = made.service;
    state.hasEvolutionEngine = made.hasEngine;
    return made;
  };
