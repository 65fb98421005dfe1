import { roundHalfUp } from '@halvek/shared/values';
import { detectPatterns } from '../judgement/patterns.ts';
import { stateOf } from '../service/views.ts';
import type { EngineContext } from './contract.ts';
import { recentEvents } from './scan.ts';

/** Where an agent's evolution stands, short enough for the maestro's context. */
export const statusOf = (context: EngineContext, agentId: string) => {
  const { repo, collector, jobs } = context;
  collector.flush();
  const settings = context.settings();
  const lineage = repo.requireLineage(agentId);
  const active = repo.getVersion(lineage.activeVersionId);
  const { sampleSize, patterns } = detectPatterns(active ? repo.figures.ofVersion(active.id) : [], settings);
  const candidates = repo.listCandidates(agentId);
  const state = stateOf(context, lineage, candidates, sampleSize);
  const [last] = recentEvents(context, 'analysis_finished', agentId);
  return {
    agentId,
    autonomy: settings.autonomy,
    activeVersion: active && { id: active.id, label: active.label },
    state,
    pausedUntil: state === 'paused' ? lineage.pausedUntil : null,
    pauseReason: state === 'paused' ? lineage.pauseReason : null,
    analysisRunning: jobs.isRunning(agentId),
    evidence: { closedExecutions: sampleSize, minExecutions: settings.minExecutions },
    patterns: patterns.slice(0, 5).map(({ key, label, occurrences, share, critical, actionable }) => ({
      key,
      label,
      occurrences,
      share: roundHalfUp(share, 3),
      critical,
      actionable,
    })),
    candidates: candidates
      .slice(-5)
      .reverse()
      .map(({ id: candidateId, versionId, status, requiredApprovals }) => {
        const {
          verdict = null,
          score = null,
          flags = [],
        } = repo.getBenchmarkOfCandidate(candidateId)?.assessment ?? {};
        const versionLabel = repo.getVersion(versionId)?.label ?? '?';
        return { candidateId, versionLabel, status, requiredApprovals, verdict, score, flags };
      }),
    squadSuggestions: recentEvents(context, 'squad_suggestion')
      .filter((event) => event.agentId === agentId || event.data.toAgentId === agentId)
      .slice(0, 3)
      .map(({ at, message }) => ({ at, message })),
    lastAnalysis: last ? { at: last.at, result: last.data.result ?? '', message: last.message } : null,
  };
};
