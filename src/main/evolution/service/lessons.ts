/** What a decision has taught: kept for the agent's next panes in the project of the evidence, and told to that project. */
import { randomUUID } from 'node:crypto';
import { setImmediate as breathe } from 'node:timers/promises';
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
const workspaceOf = (context: EvolutionContext, lesson: EvolutionMemory): string | null => {
  const [workspaceId, ...others] = new Set(runsBehind(context, lesson).map((run) => run?.workspaceId));
  return others.length === 0 && workspaceId ? workspaceId : null;
};

/**
 * Earlier versions of the app did not note the workspace. An idea can cite thousands of runs, and reading that takes
 * milliseconds: key presses pass between.
 */
export const noteWorkspaces = async (context: EvolutionContext): Promise<void> => {
  const { repo } = context;
  const noted: EvolutionMemory[] = [];
  for (const lesson of repo.listLineages().flatMap(({ agentId }) => repo.listMemories(agentId))) {
    if (lesson.workspaceId !== undefined) continue;
    noted.push({ ...lesson, workspaceId: workspaceOf(context, lesson) });
    await breathe();
  }
  repo.transaction(() => noted.forEach((lesson) => repo.appendMemory(lesson)));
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
    remember(lesson: Omit<EvolutionMemory, 'id' | 'at' | 'workspaceId'>): void {
      const memory = { ...lesson, id: randomUUID(), at: now() };
      const workspaceId = workspaceOf(context, memory);
      repo.appendMemory({ ...memory, workspaceId });
      if (workspaceId) ledger.afterCommit(() => tellProject(workspaceId, memory));
    },

    async settled(): Promise<void> {
      while (pendingMemory.size > 0) await Promise.all(pendingMemory);
    },
  };
};
