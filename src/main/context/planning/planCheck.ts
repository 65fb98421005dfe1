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
const MOST_NAMED = 3;
const MOST_WARNINGS = 10;

const titleWords = (title: string): string[] =>
  title
    .toLowerCase()
    .split(/[^a-z\d]+/)
    .filter((word) => word.length >= MIN_SIMILARITY_WORD_LEN);

const predictFiles = (store: ContextStoreRead, workspaceId: string, { id, files }: PlanCheckTask) => {
  const near = store.closeNeighbours(workspaceId, files, NEIGHBOURS_PER_TASK).map(({ path }) => path);
  return { taskId: id, files: [...new Set([...files, ...near])] };
};

const pairsOf = <T>(items: readonly T[]): [T, T][] =>
  items.flatMap((a, place) => items.slice(place + 1).map((b): [T, T] => [a, b]));
const shared = (a: readonly string[], b: readonly string[]) => [...new Set(a)].filter((path) => b.includes(path));

/** Only a file that both tasks will change makes one wait for the other. */
const conflictsAmong = (tasks: readonly PlanCheckTask[]): PlanCheckConflict[] =>
  pairsOf(tasks).flatMap(([a, b]) => {
    const files = shared(a.files, b.files);
    return files.length > 0 ? [{ a: a.id, b: b.id, files, suggestion: 'serialize' as const }] : [];
  });

const warningsAmong = (predicted: PlanCheckResult['predictedFiles'], conflicts: PlanCheckConflict[]): string[] =>
  pairsOf(predicted)
    .flatMap(([a, b]) => {
      const near = shared(a.files, b.files).slice(0, MOST_NAMED).join(', ');
      if (!near || conflicts.some((one) => one.a === a.taskId && one.b === b.taskId)) return [];
      return [
        `Tasks ${a.taskId} and ${b.taskId} can run in parallel. Both may need ${near}: tell each task which of them changes it.`,
      ];
    })
    .slice(0, MOST_WARNINGS);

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
  const conflicts = conflictsAmong(tasks);
  return {
    predictedFiles,
    conflicts,
    priors: tasks.map((task) => priorFor(task, history, paneContextLimit)),
    warnings: warningsAmong(predictedFiles, conflicts),
  };
};

export const createDecisionSupport = (store: ContextStoreRead): DecisionSupport => ({
  planCheck(plan, live) {
    const history = store.listEpisodes({ workspaceId: plan.workspaceId, limit: EPISODES_FOR_PRIORS });
    return checkPlan(store, plan, history, live.paneContextLimit);
  },
  digest,
});
