/** What a decision has taught: kept for the agent's next panes in the project of the evidence, and told to that project. */
import { randomUUID } from 'node:crypto';
import type { EvolutionMemory } from '@halvek/shared/domain/evolution/candidate';
import { EVOLUTION_NOTE } from '../../project/memory/format.ts';
import type { EvolutionContext } from '../contract.ts';
import { oneLine } from '../genome/profile.ts';

const MAX_LINE = 400;

/** The runs that a lesson is about: of a version that was rolled back its own, else those that the idea cites. */
const runsBehind = ({ repo }: EvolutionContext, lesson: EvolutionMemory) => {
  const runsOf = (id: string) => repo.figures.ofVersion(id).filter(({ startedAt }) => startedAt <= lesson.at);
  const ownRuns = lesson.result === 'rolled_back' ? runsOf(lesson.fromVersionId) : [];
  if (ownRuns.length > 0) return ownRuns;
  const candidate = lesson.candidateId && repo.getCandidate(lesson.candidateId);
  const { evidence = [] } = (candidate && repo.getHypothesis(candidate.hypothesisId)) || {};
  const cited = evidence.filter(({ kind }) => kind === 'execution').map(({ id }) => repo.figures.get(id));
  return cited.length > 0 ? cited : repo.listVersions(lesson.agentId).flatMap(({ id }) => runsOf(id));
};

/**
 * The workspace that a lesson belongs to. Its words may name a customer or an incident, and end in files that people
 * commit: what the runs of several projects have taught belongs to none.
 */
export const workspaceOfLesson = (context: EvolutionContext, lesson: EvolutionMemory): string | undefined => {
  const workspaces = new Set(runsBehind(context, lesson).map((run) => run?.workspaceId));
  return workspaces.size === 1 ? [...workspaces][0] : undefined;
};

export const createLessons = (context: EvolutionContext) => {
  const { repo, ledger, now, agentById, projectMemory } = context;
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
    remember(lesson: Omit<EvolutionMemory, 'id' | 'at'>): void {
      const memory = { ...lesson, id: randomUUID(), at: now() };
      repo.appendMemory(memory);
      const workspaceId = workspaceOfLesson(context, memory);
      if (workspaceId) ledger.afterCommit(() => tellProject(workspaceId, memory));
    },

    async settled(): Promise<void> {
      while (pendingMemory.size > 0) await Promise.all(pendingMemory);
    },
  };
};
