/** From a request, by a pattern and a proposal, to a candidate. */
import { randomUUID } from 'node:crypto';
import type {
  EvolutionActor,
  EvolutionCandidate,
  EvolutionHypothesis,
} from '@halvek/shared/domain/evolution/candidate';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import {
  type AgentGenome,
  type AgentLineage,
  type AgentVersion,
  isOpen,
  isPaused,
  NO_GAIN,
} from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAnalysisRefusal } from '@halvek/shared/domain/evolution/views';
import type { Input } from '@halvek/shared/ipc/channels/index';
import { buildGenome, EDITABLE_FIELDS } from '../genome/build.ts';
import { genomeHash } from '../genome/identity.ts';
import { requiredApprovalsFor } from '../judgement/assess.ts';
import { isKnown, wholePercent } from '../judgement/numbers.ts';
import { detectPatterns } from '../judgement/patterns.ts';
import { about } from '../service/ledger.ts';
import type { EngineContext } from './contract.ts';
import { citationsOf, evidenceOf, lessonsOf, successMetricsOf } from './hypothesis.ts';
import { assertEnabled } from './jobs.ts';
import { recordOpportunity, scanSquad } from './scan.ts';
import { benchmarkAndDecide } from './trial.ts';

const refusalOf = (
  { repo, jobs, now }: EngineContext,
  lineage: AgentLineage,
): { code: EvolutionAnalysisRefusal; reason: string } | null => {
  if (jobs.isRunning(lineage.agentId)) {
    return { code: 'analysis_running', reason: 'An analysis of this agent is already running.' };
  }
  if (isPaused(lineage, now())) {
    const until = new Date(lineage.pausedUntil!).toISOString();
    return { code: 'paused', reason: `Evolution is paused until ${until}: ${lineage.pauseReason ?? NO_GAIN}.` };
  }
  const open = repo.listCandidates(lineage.agentId).find(isOpen);
  if (!open) return null;
  const label = repo.getVersion(open.versionId)?.label ?? open.id;
  return {
    code: 'evolution_open',
    reason: `An evolution is already open (${label}, ${open.status}): decide it first.`,
  };
};

/** Answers at once; the analysis goes on by itself. */
export const requestAnalysis = (
  context: EngineContext,
  { agentId, note: given }: Input<'evolution:requestAnalysis'>,
  actor: EvolutionActor,
) => {
  const { repo, ledger, jobs } = context;
  assertEnabled(context);
  const lineage = repo.requireLineage(agentId);
  const note = given?.trim() || null;
  const eventId = ledger.event({
    agentId,
    versionId: lineage.activeVersionId,
    kind: 'analysis_requested',
    actor,
    message: note ? `Analysis requested: ${note}` : 'Analysis requested.',
    data: note ? { note } : {},
  });
  const refusal = refusalOf(context, lineage);
  const request = { requestEventId: eventId };
  if (refusal) jobs.finish(agentId, 'refused', refusal.reason, { ...request, code: refusal.code });
  else jobs.track(agentId, () => analyse(context, agentId, note, eventId), request);
  return { accepted: !refusal, eventId, reason: null, code: null, ...refusal };
};

/** Looks for a pattern, which costs nothing. Only an autonomous engine follows it up. */
export const onExecutionSettled = (context: EngineContext, { agentId, versionId }: AgentExecution): void => {
  const { repo, jobs, settings, now } = context;
  const lineage = repo.getLineage(agentId);
  if (!settings().enabled || lineage?.activeVersionId !== versionId) return;
  const active = repo.getVersion(versionId);
  const { top, sampleSize } = detectPatterns(repo.figures.ofVersion(versionId), settings());
  if (!active || !top || !recordOpportunity(context, active, top, sampleSize)) return;
  if (settings().autonomy !== 'autonomous' || isPaused(lineage, now()) || jobs.isRunning(agentId)) return;
  try {
    requestAnalysis(context, { agentId, note: `Automatic: ${top.label}` }, 'engine');
  } catch (error) {
    console.error('[evolution] automatic analysis failed:', error);
  }
};

type Ending = [result: string, message: string, data?: Record<string, unknown>];

/** What was turned down may come back only with new evidence. Of several such versions, the newest counts. */
const repetitionOf = (
  { repo }: EngineContext,
  active: AgentVersion,
  genome: AgentGenome,
  minExecutions: number,
): Ending | null => {
  const hash = genomeHash(genome);
  const twin = repo.listVersions(active.agentId).findLast((version) => version.genomeHash === hash);
  if (!twin) return null;
  const { id: versionId, label, status, statusChangedAt } = twin;
  if (status !== 'REJECTED' && status !== 'ROLLED_BACK') {
    return ['duplicate', `The proposal is identical to ${label} (${status}).`, { versionId }];
  }
  const rows = repo.figures.ofVersion(active.id);
  const fresh = rows.filter((row) => isKnown(row) && (row.endedAt ?? row.startedAt) > statusChangedAt).length;
  if (fresh >= minExecutions) return null;
  return [
    'blocked_reapply',
    `The proposal is ${label} again, ${status === 'REJECTED' ? 'rejected' : 'rolled back'} before; it needs ${minExecutions} new executions (has ${fresh}).`,
    { versionId, freshExecutions: fresh },
  ];
};

const analyse = async (context: EngineContext, agentId: string, note: string | null, requestEventId: string) => {
  const { repo, ledger, lineages, runtime, jobs, now } = context;
  const finish = (...[result, message, data]: Ending) =>
    jobs.finish(agentId, result, message, { requestEventId, ...data });
  context.collector.flush();
  const settings = context.settings();
  const { minExecutions } = settings;
  const agent = context.agentById(agentId);
  const active = lineages.activeVersion(agentId);
  if (!agent || !active) return finish('error', 'The agent is no longer in the catalog.');
  scanSquad(context);

  const { top: pattern, reason, sampleSize } = detectPatterns(repo.figures.ofVersion(active.id), settings);
  if (!pattern) {
    const message =
      reason === 'insufficient_evidence'
        ? `Not enough evidence yet: ${sampleSize} of ${minExecutions} closed executions on ${active.label}.`
        : `No recurring failure pattern on ${active.label} (${sampleSize} executions).`;
    return finish(reason!, message, { sampleSize });
  }
  if (settings.autonomy === 'observe') {
    recordOpportunity(context, active, pattern, sampleSize);
    const message = 'Observe mode: the opportunity was recorded, nothing else is done.';
    return finish('opportunity_only', message, { patternKey: pattern.key });
  }

  const knownSkills = [...new Set([...context.knownSkills, ...active.genome.skills])];
  const proposal = await runtime.propose({
    agentId,
    agentName: agent.name,
    baseLabel: active.label,
    baseGenome: active.genome,
    pattern,
    evidence: evidenceOf(context, pattern),
    lessons: lessonsOf(context, agentId),
    editableFields: EDITABLE_FIELDS,
    knownSkills,
    note,
  });
  const { genome, changes, dropped } = buildGenome(active.genome, proposal.changes, knownSkills);
  if (changes.length === 0) return finish('no_change', ['The proposal changed nothing usable.', ...dropped].join(' '));
  const repetition = repetitionOf(context, active, genome, minExecutions);
  if (repetition) return finish(...repetition);

  const hypothesis: EvolutionHypothesis = {
    id: randomUUID(),
    agentId,
    baseVersionId: active.id,
    problem: `${pattern.occurrences} of ${sampleSize} closed executions of ${agent.name} ${active.label} (${wholePercent(pattern.share)}): ${pattern.label}.`,
    evidence: citationsOf(context, pattern),
    hypothesis: proposal.hypothesis,
    proposedChange: changes,
    expectedImpact: proposal.expectedImpact,
    risks: [...proposal.risks, ...dropped],
    successMetrics: successMetricsOf(pattern, proposal.successMetrics),
    author: 'engine',
    createdAt: now(),
  };
  const hypothesisId = hypothesis.id;
  const requiredApprovals = requiredApprovalsFor(changes, settings);

  const candidate = ledger.atomically(() => {
    repo.putHypothesis(hypothesis);
    ledger.event({
      agentId,
      versionId: active.id,
      kind: 'hypothesis_created',
      message: `Hypothesis: ${hypothesis.hypothesis}`,
      data: { hypothesisId, patternKey: pattern.key, runtime: runtime.name },
    });
    const { id: versionId, label, createdAt } = lineages.addVersion(agentId, genome, 'evolution', active);
    const draft: EvolutionCandidate = {
      id: randomUUID(),
      agentId,
      hypothesisId,
      parentVersionId: active.id,
      versionId,
      status: 'DRAFT',
      requiredApprovals,
      createdAt,
      updatedAt: createdAt,
    };
    const made = ledger.advance(draft, 'CANDIDATE');
    const message = `${label} created from ${active.label}.`;
    ledger.event({ ...about(made), kind: 'candidate_created', message, data: { hypothesisId, requiredApprovals } });
    finish('candidate_created', `${label} is being benchmarked against ${active.label}.`, { candidateId: made.id });
    return made;
  });
  await benchmarkAndDecide(context, candidate);
};
