/** Which agents are listed, and in which order. */
import type { AgentEvolutionSummary as Summary } from '@halvek/shared/domain/evolution/views';
import { scoreDelta } from './format.ts';

export const reviewCount = (agent: Summary): number => agent.awaitingApproval ?? 0;
export const lastChange = (agent: Summary) => agent.lastEvolutionAt ?? agent.lastExecutionAt;

export const FILTERS = {
  all: () => true,
  evolving: ({ state }: Summary) => state === 'evolving',
  approval: (agent: Summary) => reviewCount(agent) > 0,
  paused: ({ state }: Summary) => state === 'paused',
};
export type AgentFilter = keyof typeof FILTERS;

export type Order = (a: Summary, b: Summary) => number;

/** Agents without the value come last in both directions. */
export const by =
  (read: (agent: Summary) => number | null, ascending = false): Order =>
  (a, b) => {
    const [first, second] = [read(a), read(b)];
    if (first === null || second === null) return Number(first === null) - Number(second === null);
    return ascending ? first - second : second - first;
  };

export const SORTS = {
  recent: by(lastChange),
  fitness: by(({ fitness }) => fitness.total),
  gain: by(({ fitness, parentFitness }) => scoreDelta(parentFitness?.total, fitness.total).delta),
  approval: (a, b) => by(reviewCount)(a, b) || by(lastChange)(a, b),
} satisfies Record<string, Order>;
export type AgentSort = keyof typeof SORTS;

export const listAgents = (agents: readonly Summary[], filter: AgentFilter, sort: AgentSort): Summary[] =>
  agents.filter(FILTERS[filter]).sort((a, b) => SORTS[sort](a, b) || a.name.localeCompare(b.name));

/** The one that has evolved last. */
export const defaultAgentId = (agents: readonly Summary[]): string | null =>
  agents.filter(({ lastEvolutionAt }) => lastEvolutionAt !== null).sort(SORTS.recent)[0]?.agentId ?? null;
