/** How spend adds up. Plain values in, plain values out. */
import { type Mission, MISSION_LIVE_STATUSES } from '@halvek/shared/domain/mission';
import { carriedTokens, type ClosedPanes, type Pane, type PaneMetrics } from '@halvek/shared/domain/pane';
import { exactUsd, hasKnownPrice } from '@halvek/shared/domain/pricing';
import { roundHalfUp } from '@halvek/shared/values';

/** The tokens of one request to a model. */
export interface RequestUsage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  /** The model that the CLI says it runs, which sets the price. */
  model?: string;
  /** Asked for at the vendor's faster tier, which costs more. */
  isFast?: boolean;
  /** More output of requests that are booked already: no request itself. */
  isRest?: true;
  /** US dollars by which the CLI's own account of the cost differs from what its requests were booked with. */
  correction?: number;
}

export const roundUsd = (usd: number): number => roundHalfUp(usd, 4);

/** A CLI session on top of the earlier ones. Its context is its own: a new session starts with an empty one. */
export const addSessionMetrics = (base: PaneMetrics, session: PaneMetrics): PaneMetrics => ({
  inputTokens: base.inputTokens + session.inputTokens,
  outputTokens: base.outputTokens + session.outputTokens,
  cacheRead: base.cacheRead + session.cacheRead,
  cacheWrite: base.cacheWrite + session.cacheWrite,
  usd: roundUsd(base.usd + session.usd),
  turns: base.turns + session.turns,
  contextTokens: session.contextTokens,
  contextPeak: session.contextPeak,
  requests: (base.requests ?? 0) + (session.requests ?? 0),
  ...((base.isEstimated || session.isEstimated) && { isEstimated: true }),
  ...((base.credits ?? session.credits) !== undefined && { credits: (base.credits ?? 0) + (session.credits ?? 0) }),
});

/** The pane's program goes over to another session. `spent`: what that one counts already, if it is resumed. */
export const beginSession = (pane: Pane, spent?: PaneMetrics): void => {
  pane.usageBase = { ...pane.metrics };
  if (spent) pane.resumedUsage = spent;
  else delete pane.resumedUsage;
};

/** What the pane has spent in all. `session` holds the totals of the session that its program runs now. */
export const paneTotals = ({ usageBase, resumedUsage }: Pane, session: PaneMetrics): PaneMetrics => {
  const own = { ...session };
  for (const field of ['inputTokens', 'outputTokens', 'cacheRead', 'cacheWrite', 'usd', 'turns', 'requests'] as const)
    own[field] = Math.max(0, session[field] - (resumedUsage?.[field] ?? 0));
  return usageBase ? addSessionMetrics(usageBase, own) : own;
};

/** One more request of a process that reports each of them, and not its totals. */
export const addRequest = (metrics: PaneMetrics, usage: RequestUsage, model: string): PaneMetrics => {
  const cached = { cacheRead: usage.cacheRead, cacheWrite: usage.cacheWrite };
  const contextTokens = usage.input + usage.cacheRead + usage.cacheWrite;
  const tokens = {
    inputTokens: metrics.inputTokens + usage.input,
    outputTokens: metrics.outputTokens + usage.output,
    cacheRead: metrics.cacheRead + usage.cacheRead,
    cacheWrite: metrics.cacheWrite + usage.cacheWrite,
  };
  // Its own price: the model can change from one request to the next. A cheap one costs less than a hundredth of a cent.
  const paid = usage.model ?? model;
  const request = { inputTokens: usage.input, outputTokens: usage.output, ...cached, isFast: usage.isFast };
  const { correction = 0 } = usage;
  const usd = Math.max(0, roundHalfUp(metrics.usd + exactUsd(paid, request) + correction, 6));
  const isEstimated = usage.correction === undefined && (metrics.isEstimated || !hasKnownPrice(paid));
  const spent = { ...tokens, usd, isEstimated: isEstimated || undefined };
  if (usage.isRest) return { ...metrics, ...spent };
  return {
    ...spent,
    turns: metrics.turns + 1,
    contextTokens,
    contextPeak: Math.max(metrics.contextPeak, contextTokens),
    requests: metrics.requests + 1,
  };
};

/** The mission's total: what its gone panes spent, and what its present ones have spent so far. */
export const missionTotals = (mission: Mission, panes: readonly Pane[]) => {
  let usd = mission.retiredUsd;
  let inputTokens = mission.retiredInputTokens;
  let outputTokens = mission.retiredOutputTokens;
  for (const { missionId, metrics } of panes) {
    if (missionId !== mission.id) continue;
    usd += metrics.usd;
    inputTokens += metrics.inputTokens;
    outputTokens += metrics.outputTokens;
  }
  return { usd: roundUsd(usd), inputTokens, outputTokens };
};

/** Reaching the ceiling exactly is enough. A mission that has not started or has ended can't be stopped. */
export const isOverBudget = (mission: Pick<Mission, 'maxUsd' | 'usd' | 'status'>): boolean =>
  mission.maxUsd !== null && mission.usd >= mission.maxUsd && MISSION_LIVE_STATUSES.includes(mission.status);

/** Credits the pane's mission with its spend. Gives the mission, if there is one. */
export const retireSpend = (missions: readonly Mission[], pane: Pane): Mission | undefined => {
  const mission = missions.find(({ id }) => id === pane.missionId);
  if (!mission) return undefined;
  mission.retiredUsd = roundUsd(mission.retiredUsd + pane.metrics.usd);
  mission.retiredInputTokens += pane.metrics.inputTokens;
  mission.retiredOutputTokens += pane.metrics.outputTokens;
  return mission;
};

/** Adds what a pane has used to that of others like it, for the sums over all work. False: it has used nothing. */
export const keepUsage = (closed: ClosedPanes[], { adapter, engine, model, metrics }: ClosedPanes): boolean => {
  if (metrics.usd === 0 && metrics.inputTokens === 0 && metrics.requests === 0) return false;
  const like = closed.find((one) => one.adapter === adapter && one.engine === engine && one.model === model);
  if (!like) {
    closed.push({ adapter, engine, model, metrics: { ...metrics } });
    return true;
  }
  const before = like.metrics;
  const sum = addSessionMetrics(before, metrics);
  const carried = carriedTokens(before) + carriedTokens(metrics);
  like.metrics = {
    ...sum,
    contextTokens: sum.requests > 0 ? Math.round(carried / sum.requests) : 0,
    contextPeak: Math.max(before.contextPeak, metrics.contextPeak),
  };
  return true;
};

/**
 * Files from before spend was retired hold missions that cost more than their panes add up to: the rest was spent by
 * panes that are gone. Gives the ids of the missions that were changed.
 */
export const backfillVanishedMissionSpend = (missions: readonly Mission[], panes: readonly Pane[]): Set<string> => {
  const changed = new Set<string>();
  for (const mission of missions) {
    const known = missionTotals(mission, panes);
    const usd = roundUsd(mission.usd - known.usd);
    const inputTokens = mission.inputTokens - known.inputTokens;
    const outputTokens = mission.outputTokens - known.outputTokens;
    if (usd <= 0 && inputTokens <= 0 && outputTokens <= 0) continue;
    mission.retiredUsd = roundUsd(mission.retiredUsd + Math.max(0, usd));
    mission.retiredInputTokens += Math.max(0, inputTokens);
    mission.retiredOutputTokens += Math.max(0, outputTokens);
    changed.add(mission.id);
  }
  return changed;
};
