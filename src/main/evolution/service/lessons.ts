/** What a decision has taught: kept for the agent's next panes, and told to the project that the evidence came from. */
import { randomUUID } from 'node:crypto';
import type { EvolutionCandidate, EvolutionMemory } from '@halvek/shared/domain/evolution/candidate';
import { EVOLUTION_NOTE } from '../../project/memory/format.ts';
import type { EvolutionContext } from '../contract.ts';
import { oneLine } from '../genome/profile.ts';

const MAX_LINE = 400;

export const createLessons = ({ repo, ledger, now, agentById, projectMemory }: EvolutionContext) => {
  const pendingMemory = new Set<Promise<unknown>>();

  const lineOf = ({ agentId, fromVersionId, toVersionId, result, lesson }: EvolutionMemory) => {
    const [from, to] = [fromVersionId, toVersionId].map((id) => repo.getVersion(id)?.label ?? '?');
    const happened = {
      promoted: `${to} promoted over ${from}`,
      rejected: `candidate ${to} rejected`,
      rolled_back: `${from} rolled back to ${to}`,
    }[result];
    return oneLine(`${EVOLUTION_NOTE} ${agentById(agentId)?.name ?? agentId} ${happened}: ${lesson}`, MAX_LINE);
  };

  /** The decision neither waits for this nor fails with it. */
  const tellProject = (workspaceId: string, memory: EvolutionMemory) => {
    const section = memory.result === 'promoted' ? 'Decisions' : 'Pitfalls';
    try {
      const write = projectMemory(workspaceId)
        ?.note({ section, content: lineOf(memory) })
        .catch((error) => console.error('[evolution] project memory write failed:', error));
      if (!write) return;
      pendingMemory.add(write);
      void write.then(() => pendingMemory.delete(write));
    } catch (error) {
      console.error('[evolution] project memory unavailable:', error);
    }
  };

  return {
    remember(lesson: Omit<EvolutionMemory, 'id' | 'at'>, workspaceId: string | undefined): void {
      const memory = { ...lesson, id: randomUUID(), at: now() };
      repo.appendMemory(memory);
      if (workspaceId) ledger.afterCommit(() => tellProject(workspaceId, memory));
    },

    /** The workspace of the newest execution which the candidate's hypothesis cites. */
    workspaceOfCandidate({ hypothesisId }: EvolutionCandidate): string | undefined {
      const { evidence = [] } = repo.getHypothesis(hypothesisId) ?? {};
      const cited = evidence.flatMap(({ kind, id }) => (kind === 'execution' && repo.figures.get(id)) || []);
      return cited.reduce((newest, row) => (row.startedAt > newest!.startedAt ? row : newest), cited[0])?.workspaceId;
    },

    async settled(): Promise<void> {
      while (pendingMemory.size > 0) await Promise.all(pendingMemory);
    },
  };
};
