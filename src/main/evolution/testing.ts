/** Agent evolution for tests: a real store in memory, a world that the test changes by hand, and a clock that ticks. */
import { DatabaseSync } from 'node:sqlite';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import { AgentGenome } from '@halvek/shared/domain/evolution/genome';
import { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { Pane } from '@halvek/shared/domain/pane';
import type { Agent } from '@halvek/shared/domain/squad';
import type { z } from 'zod';
import { agentById } from '../catalogue/agents.ts';
import type { EvolutionChange } from '../state/evolutionFeed/changes.ts';
import { aPane } from '../state/testRecords.ts';
import { newExecution } from './evidence/newExecution.ts';
import type { EvolutionRuntime } from './runtime/contract.ts';
import { FakeEvolutionRuntime } from './runtime/scripted.ts';
import { startEvolution } from './start.ts';

export const aGenome = (fields: Partial<z.input<typeof AgentGenome>> = {}) =>
  AgentGenome.parse({ systemPrompt: 'You build.', adapter: 'claude', model: 'sonnet', effort: 'high', ...fields });

export const anExecution = (fields: Partial<AgentExecution> = {}): AgentExecution => ({
  ...newExecution(aPane(), { id: 'v', agentId: 'pilot', genome: aGenome() }, { role: 'worker', cardId: null, at: 1 }),
  outcome: 'success',
  ...fields,
});

export const testWorld = (settings: z.input<typeof EvolutionSettings> = {}) => ({
  db: new DatabaseSync(':memory:'),
  settings: EvolutionSettings.parse(settings),
  time: 1000,
  panes: new Map<string, Pane>(),
  cards: new Map<string, BoardColumnRole>(),
  catalogue: {} as Partial<Agent>,
  notices: [] as EvolutionChange[],
  projectNotes: [] as string[],
});

/** Given the same world again, it is the next start of the app. */
export const testEvolution = (world = testWorld(), runtime: EvolutionRuntime | null = new FakeEvolutionRuntime()) => {
  const ending = new AbortController();
  const evolution = startEvolution(
    {
      now: () => ++world.time,
      settings: () => world.settings,
      agentById: (id) => agentById(id) && { ...agentById(id)!, ...world.catalogue },
      gateAgentOf: { qa: 'reviewer', security: 'security' },
      knownSkills: ['testing'],
      paneById: (id) => world.panes.get(id) ?? null,
      cardRole: (id) => world.cards.get(id) ?? null,
      taskOf: (id) => ({ title: id, description: `Build ${id}.`, notes: [] }),
      projectMemory: (id) => ({
        note: async ({ section, content }) => world.projectNotes.push(`${id} ${section} ${content}`) as never,
      }),
      onChanged: (change) => world.notices.push(change),
    },
    { db: world.db, makeRuntime: runtime && (async () => runtime), signal: ending.signal },
  );
  const { collector, repo } = evolution;

  const openPane = (fields: Partial<Pane> = {}) => {
    const pane = aPane({ id: `p${world.panes.size + 1}`, agentId: 'pilot', missionId: 'm1', ...fields });
    world.panes.set(pane.id, pane);
    collector.onPaneCreated(pane);
    return pane;
  };
  const move = (cardId: string, toRole: BoardColumnRole, assigneeBefore: string | null = null) => {
    const fromRole = world.cards.get(cardId) ?? 'dev';
    world.cards.set(cardId, toRole);
    collector.onCardMoved({ cardId, fromRole, toRole, assigneeBefore });
  };
  return {
    ...evolution,
    world,
    ending,
    openPane,
    move,
    /** Oldest first. */
    rows: () => repo.listExecutions({ limit: 200 }).executions.reverse(),
    messages: () =>
      repo
        .listEvents({ limit: 200 })
        .events.map(({ message }) => message)
        .reverse(),
    /** A pilot fails three cards and gets two done. */
    fiveCards: (fields: Partial<Pane> = {}) => {
      const { id: paneId } = openPane(fields);
      for (const number of [1, 2, 3, 4, 5]) {
        const cardId = `${paneId}-card${number}`;
        collector.onCardAssigned(cardId, paneId);
        if (number <= 3) collector.onReport({ paneId, cardId, status: 'failed' });
        else move(cardId, 'done');
      }
    },
  };
};
