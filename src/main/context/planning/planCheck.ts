/** Which tasks of a plan would touch the same files, and what similar cards have cost. */
import type {
  PlanCheckConflict,
  PlanCheckPrior,
  PlanCheckResult,
  PlanCheckTask,
} from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextEpisode } from '@halvek/shared/domain/contextEngine/knowledge';
import type { DecisionSupport } from '../contract.ts';
import { median, p90 } from '../figures.ts';
import type { ContextStoreRead } from '../store/contract.ts';
import { digest } from './digest.ts';

const MIN_SIMILARITY_WORD_LEN = 3;
const NEIGHBOURS_PER_TASK = 10;
const EPISODES_FOR_PRIORS = 500;

const titleWords = (title: string): string[] =>
  title
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter((word) => word.length >= MIN_SIMILARITY_WORD_LEN);

const predictFiles = (store: ContextStoreRead, workspaceId: string, { id, files }: PlanCheckTask) => {
  const near = store.neighbours(workspaceId, files, NEIGHBOURS_PER_TASK).map(({ path }) => path);
  return { taskId: id, files: [...new Set([...files, ...near])] };
};

const conflictsAmong = (tasks: PlanCheckResult['predictedFiles']): PlanCheckConflict[] =>
  tasks.flatMap((a, place) =>
    tasks.slice(place + 1).flatMap((b) => {
      const files = a.files.filter((path) => b.files.includes(path));
      return files.length > 0 ? [{ a: a.taskId, b: b.taskId, files, suggestion: 'serialize' as const }] : [];
    }),
  );

const medianUsd = (cards: ContextEpisode[]) => median(cards.map(({ costUsd }) => costUsd));

const priorFor = (task: PlanCheckTask, history: ContextEpisode[], paneContextLimit: number | null): PlanCheckPrior => {
  const words = new Set(titleWords(task.title));
  const similar = history.filter(
    ({ kind, outcome, title }) =>
      kind === 'card' && outcome !== 'open' && titleWords(title).some((word) => words.has(word)),
  );
  const p90ContextPeak = p90(similar.map(({ contextPeak }) => contextPeak));
  return {
    taskId: task.id,
    sampleSize: similar.length,
    medianUsd: medianUsd(similar),
    medianRequests: median(similar.map(({ requests }) => requests)),
    p90ContextPeak,
    byAdapter: [...Map.groupBy(similar, ({ adapter }) => adapter)].flatMap(([adapter, cards]) => {
      const doneRate = cards.filter(({ outcome }) => outcome === 'done').length / cards.length;
      return adapter ? [{ adapter, sampleSize: cards.length, doneRate, medianUsd: medianUsd(cards) }] : [];
    }),
    suggestion: paneContextLimit !== null && (p90ContextPeak ?? 0) > paneContextLimit ? 'split' : 'ok',
  };
};

/** Files come only from what the maestro has declared and from the graph, never from the history. */
export const checkPlan = (
  store: ContextStoreRead,
  { workspaceId, tasks }: { workspaceId: string; tasks: PlanCheckTask[] },
  history: ContextEpisode[],
  paneContextLimit: number | null,
): PlanCheckResult => {
  const predictedFiles = tasks.map((task) => predictFiles(store, workspaceId, task));
  return {
    predictedFiles,
    conflicts: conflictsAmong(predictedFiles),
    priors: tasks.map((task) => priorFor(task, history, paneContextLimit)),
    warnings: [],
  };
};

export const createDecisionSupport = (store: ContextStoreRead): DecisionSupport => ({
  planCheck(plan, live) {
    const history = store.listEpisodes({ workspaceId: plan.workspaceId, limit: EPISODES_FOR_PRIORS });
    return checkPlan(store, plan, history, live.paneContextLimit);
  },
  digest,
});
