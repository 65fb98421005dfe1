/** What goes wrong again and again in the executions of one version. */
import type { ExecutionFailureCategory } from '@halvek/shared/domain/evolution/execution';
import { type EvolutionSettings, resolveEvolutionPolicy } from '@halvek/shared/domain/evolution/settings';
import type { Figure } from '../store/figures.ts';
import { exact, isKnown, median } from './numbers.ts';

const MIN_COSTED_FOR_OUTLIERS = 4;
const COST_OUTLIER_FACTOR = 2;

const CATEGORY_LABEL: Record<ExecutionFailureCategory, string> = {
  qa_rejected: 'Delivery rejected by QA and never accepted',
  security_rejected: 'Work rejected by the security gate',
  reported_failed: 'The agent reported the task as failed',
  reported_blocked: 'The agent ended blocked',
  mission_aborted: 'Mission aborted while the task was open',
  budget_exceeded: 'Mission aborted by the budget guard',
  pane_error: 'The pane ended in error',
  abandoned: 'Task abandoned without a delivery',
};

const KIND_LABEL = {
  security: CATEGORY_LABEL.security_rejected,
  qa_rework: 'Deliveries sent back by QA (Bug round-trips)',
  recovery: 'The pane errored and had to recover',
  human_correction: 'The user had to correct the agent',
  cost_outlier: `Cost above ${COST_OUTLIER_FACTOR}× the median run`,
};
/** A kind of pattern, or the category of a failure. */
type Problem = keyof typeof KIND_LABEL | ExecutionFailureCategory;

export interface FailurePattern {
  key: string;
  kind: keyof typeof KIND_LABEL | 'failure_category';
  category: ExecutionFailureCategory | null;
  label: string;
  critical: boolean;
  executionIds: string[];
  occurrences: number;
  share: number;
  shareOfProblems: number;
  actionable: boolean;
}

export interface PatternReport {
  sampleSize: number;
  problemCount: number;
  patterns: FailurePattern[];
  top: FailurePattern | null;
  reason: 'insufficient_evidence' | 'no_recurring_pattern' | null;
}

const identify = (problem: Problem): Pick<FailurePattern, 'key' | 'kind' | 'category' | 'label'> => {
  if (problem in KIND_LABEL) {
    const kind = problem as keyof typeof KIND_LABEL;
    return { key: kind, kind, category: kind === 'security' ? 'security_rejected' : null, label: KIND_LABEL[kind] };
  }
  const category = problem as ExecutionFailureCategory;
  return { key: `failure:${category}`, kind: 'failure_category', category, label: CATEGORY_LABEL[category] };
};

export const failedSecurity = (row: Pick<Figure, 'securityFailed' | 'failureCategory'>): boolean =>
  row.securityFailed > 0 || row.failureCategory === 'security_rejected';

export const detectPatterns = (rows: readonly Figure[], settings: EvolutionSettings): PatternReport => {
  const sample: Figure[] = [];
  const costs: number[] = [];
  for (const row of rows) {
    if (!isKnown(row)) continue;
    sample.push(row);
    if (row.usd > 0) costs.push(row.usd);
  }
  const costCut = costs.length >= MIN_COSTED_FOR_OUTLIERS ? median(costs)! * COST_OUTLIER_FACTOR : Infinity;

  const groups = new Map<Problem, string[]>();
  let [joined, problemCount] = [0, 0];
  const join = (problem: Problem, { id }: Figure) => {
    joined++;
    if (!groups.get(problem)?.push(id)) groups.set(problem, [id]);
  };
  for (const row of sample) {
    const before = joined;
    const category = row.outcome === 'failure' ? row.failureCategory : null;
    const isExternal = category === 'mission_aborted'; // not the agent's doing
    if (row.role === 'worker' && failedSecurity(row)) join('security', row);
    if (category && category !== 'security_rejected' && !isExternal) join(category, row);
    if (row.role === 'worker' && row.rework + row.qaFailed > 0) join('qa_rework', row);
    if (row.recoveries > 0) join('recovery', row);
    if (row.humanCorrections > 0) join('human_correction', row);
    if (row.usd > costCut && exact(row.usd - costCut) > 0) join('cost_outlier', row);
    if (joined > before || isExternal || row.outcome === 'partial') problemCount++;
  }

  const isEnough = sample.length >= settings.minExecutions;
  const { minPatternOccurrences } = resolveEvolutionPolicy(settings).policy;
  const patterns = Array.from(groups, ([problem, executionIds]): FailurePattern => {
    const critical = problem === 'security';
    const occurrences = executionIds.length;
    return {
      ...identify(problem),
      critical,
      executionIds,
      occurrences,
      share: occurrences / sample.length,
      shareOfProblems: occurrences / problemCount,
      actionable: critical || (isEnough && occurrences >= minPatternOccurrences),
    };
  }).sort(
    (a, b) =>
      +b.actionable - +a.actionable ||
      +b.critical - +a.critical ||
      b.occurrences - a.occurrences ||
      (a.key < b.key ? -1 : 1),
  );
  const top = patterns.find(({ actionable }) => actionable) ?? null;
  const reason = top ? null : isEnough ? 'no_recurring_pattern' : 'insufficient_evidence';
  return { sampleSize: sample.length, problemCount, patterns, top, reason };
};
