/** Whether a pane for which there is memory is opened now. The engine may only hold back what the memory rules let through. */
import type { AdmissionVerdict } from '../machineMemory/admission.ts';
import { buildDecisionContext, type PaneAdmissionFacts } from './context.ts';
import type { AdmissionFrame, PaneAdmissionResult } from './contract.ts';
import { answerStats, type MaestroDecisionEngine } from './engine.ts';
import { routingTask } from './routing.ts';

/** How long the engine may take, and how long a pane waits for it in all. */
export const PANE_ADMISSION_DEADLINE_MS = 450;
export const PANE_ADMISSION_BUDGET_MS = 750;
export const PANE_ADMISSION_CANDIDATES = ['admit', 'defer'] as const;

type PaneAdmissionRequest = AdmissionFrame & { policy: AdmissionVerdict; budgetMs?: number };

const mib = (bytes: number) => (Number.isFinite(bytes) ? Math.max(0, Math.round(bytes / 1_048_576)) : 0);

export const paneAdmissionFacts = ({
  policy,
  paneKind,
  openPanes,
  openPaneBytes,
}: Pick<PaneAdmissionRequest, 'policy' | 'paneKind' | 'openPanes' | 'openPaneBytes'>): PaneAdmissionFacts => ({
  paneKind,
  estimateMib: mib(policy.estimateBytes),
  headroomMib: mib(policy.headroomBytes),
  reserveMib: mib(policy.reserveBytes),
  pressure: policy.pressure,
  basis: policy.basis,
  openPanes: openPanes !== null && openPanes >= 0 ? Math.trunc(openPanes) : null,
  openPaneMib: openPaneBytes === null ? null : mib(openPaneBytes),
});

export const applyOvixAdmission = (
  policy: AdmissionVerdict,
  outcome: PaneAdmissionResult['outcome'],
): AdmissionVerdict => {
  if (!policy.admit || outcome !== 'defer') return policy;
  const { estimateBytes, headroomBytes, pressure } = policy;
  return {
    ...policy,
    admit: false,
    code: 'INSUFFICIENT_MEMORY',
    decidedBy: 'ovix',
    reason: `Deferred by OVIX: the memory arithmetic allowed this pane (estimate ${mib(estimateBytes)} MiB, headroom ${mib(headroomBytes)} MiB, pressure ${pressure}), but opening it was judged to leave the panes already running without the memory to finish.`,
  };
};

/** Waits no longer than this. Late work goes on, but its result is dropped. */
export const withBudget = async <T>(
  budgetMs: number,
  work: () => Promise<T>,
): Promise<{ ok: true; value: T } | { ok: false; reason: 'timeout' | 'threw' }> => {
  const late = Promise.withResolvers<{ ok: false; reason: 'timeout' }>();
  const timer = setTimeout(() => late.resolve({ ok: false, reason: 'timeout' }), budgetMs).unref();
  const done = (async () => ({ ok: true, value: await work() }) as const)().catch(
    () => ({ ok: false, reason: 'threw' }) as const,
  );
  try {
    return await Promise.race([done, late.promise]);
  } finally {
    clearTimeout(timer);
  }
};

export const decidePaneAdmission = async (
  engine: MaestroDecisionEngine | null,
  { policy, mission, adapter, agent, budgetMs = PANE_ADMISSION_BUDGET_MS, ...frame }: PaneAdmissionRequest,
): Promise<PaneAdmissionResult> => {
  const refused = (refusal: string, numbers: Partial<PaneAdmissionResult> = {}): PaneAdmissionResult => ({
    verdict: policy,
    refusal,
    outcome: null,
    candidatesOffered: [],
    confidence: null,
    guard: null,
    latencyMs: null,
    ...numbers,
  });
  if (!engine?.enabled()) return refused('engine_off');
  if (!policy.admit) return refused('policy_refused');
  if (!mission) return refused('no_mission');

  const candidatesOffered = [...PANE_ADMISSION_CANDIDATES];
  const answer = await withBudget(budgetMs, async () => {
    const task = routingTask({ ...frame, agent });
    const admission = paneAdmissionFacts({ ...frame, policy });
    return engine.decideDetailed('admit_pane', buildDecisionContext({ ...frame, mission, adapter, task, admission }));
  });
  if (!answer.ok) return refused(answer.reason === 'timeout' ? 'timeout' : 'provider_error', { candidatesOffered });
  const { envelope, refusal, confidence, guard } = answer.value;
  if (!envelope) return refused(refusal ?? 'provider_fallback', { candidatesOffered, confidence, guard });
  const stats = { candidatesOffered, ...answerStats(envelope) };
  const outcome = PANE_ADMISSION_CANDIDATES.find((candidate) => candidate === envelope.decision);
  if (!outcome) return refused('out_of_squad', stats);
  return { verdict: applyOvixAdmission(policy, outcome), refusal: null, outcome, ...stats };
};
