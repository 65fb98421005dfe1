/** What the engine notices without asking a model. */
import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import { resolveEvolutionPolicy } from '@halvek/shared/domain/evolution/settings';
import type { EvolutionContext } from '../contract.ts';
import { squadBottlenecks } from '../judgement/bottlenecks.ts';
import type { FailurePattern } from '../judgement/patterns.ts';

export const DAY_MS = 86_400_000;
/** How far the engine looks back. */
export const RECENT_EXECUTIONS = 500;
const RECENT_EVENTS = 200;
const MAX_CITED = 20;

/** Newest first; without an agent, those of all. */
export const recentEvents = ({ repo }: EvolutionContext, kind: string, agentId?: string) =>
  repo.listEvents({ agentId, limit: RECENT_EVENTS }).events.filter((event) => event.kind === kind);

/** Once for each version and pattern; true when it is new. */
export const recordOpportunity = (
  context: EvolutionContext,
  { id: versionId, agentId, label }: AgentVersion,
  { key: patternKey, occurrences, share, critical, executionIds, label: problem }: FailurePattern,
  sampleSize: number,
): boolean => {
  const known = recentEvents(context, 'opportunity_detected', agentId);
  if (known.some((event) => event.versionId === versionId && event.data.patternKey === patternKey)) return false;
  context.ledger.event({
    agentId,
    versionId,
    kind: 'opportunity_detected',
    message: `Evolution opportunity on ${label}: ${problem} (${occurrences} of ${sampleSize} runs).`,
    data: { patternKey, occurrences, share, critical, executionIds: executionIds.slice(0, MAX_CITED) },
  });
  return true;
};

/** A pair of agents is named at most once in the length of a pause. */
export const scanSquad = (context: EvolutionContext): void => {
  const { repo, ledger, settings, gateAgentOf, now } = context;
  const bottlenecks = squadBottlenecks(repo.listExecutions({ limit: RECENT_EXECUTIONS }).executions, {
    minOccurrences: resolveEvolutionPolicy(settings()).policy.minPatternOccurrences,
    gateAgentOf,
  });
  if (bottlenecks.length === 0) return;
  const since = now() - settings().pauseDays * DAY_MS;
  const suggested = recentEvents(context, 'squad_suggestion').filter(({ at }) => at >= since);
  for (const { message, executionIds, ...bottleneck } of bottlenecks) {
    if (suggested.some(({ data }) => data.key === bottleneck.key)) continue;
    const data = { ...bottleneck, executionIds: executionIds.slice(0, MAX_CITED), suggestionOnly: true };
    ledger.event({ agentId: bottleneck.fromAgentId, kind: 'squad_suggestion', message, data });
  }
};
