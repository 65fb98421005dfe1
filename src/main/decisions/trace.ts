/** One row for each decision: identifiers, fixed words and numbers, never a text that a model or a person wrote. */
import type { DecisionTraceEntry } from '@halvek/shared/ipc/decisionTrace';
import { roundHalfUp } from '@halvek/shared/values';
import { listOf, numberOf, objectOf } from '../common/jsonFields.ts';
import { scrubOvixSecrets } from '../ovix/redact.ts';
import type { DecisionSite, Recorder } from './contract.ts';

type StoredRow = Omit<DecisionTraceEntry, 'outcome' | 'costUsd'>;

/** Where the rows are kept. */
export interface DecisionStore {
  logDecision(row: StoredRow): unknown;
  /** The newest first, of all workspaces. */
  listDecisions(limit: number): unknown[];
  cardOutcomes(workspaceId: string): { cardId: string; outcome: string; costUsd: number | null }[];
}

export interface TraceOptions {
  /** null: there is none now, or it keeps no decisions. */
  store: () => DecisionStore | null;
  secrets: () => string[];
}

// The store cuts a row at 2,000 characters.
const MAX_CANDIDATES = 12;
const MAX_ALTERNATIVES = 3;
const IDENTIFIER = /^[\w.:-]{1,64}$/;

/** Takes anything, as a row may be of an older version or altered in the file. */
const cleanRow = (given: unknown, secrets: string[]): DecisionTraceEntry => {
  const row = objectOf(given);
  const id = (value: unknown) =>
    typeof value === 'string' && IDENTIFIER.test(value) && scrubOvixSecrets(value, secrets) === value ? value : null;
  const number = (value: unknown, digits: number) =>
    Number.isFinite(value) ? roundHalfUp(value as number, digits) : null;
  return {
    at: Math.trunc(numberOf(row.at) ?? 0),
    workspaceId: id(row.workspaceId),
    missionId: id(row.missionId),
    squadId: id(row.squadId),
    decision: id(row.decision) ?? 'unknown',
    adapter: id(row.adapter),
    agentId: id(row.agentId),
    taskType: id(row.taskType),
    cardId: id(row.cardId),
    paneId: id(row.paneId),
    candidates: (Array.isArray(row.candidates) ? row.candidates : [])
      .slice(0, MAX_CANDIDATES)
      .flatMap((candidate) => id(candidate) ?? []),
    chosen: id(row.chosen),
    confidence: number(row.confidence, 3),
    guard: number(row.guard, 3),
    alternatives: listOf(row.alternatives)
      .slice(0, MAX_ALTERNATIVES)
      .flatMap((one) => (id(one.id) ? { id: one.id as string, probability: number(one.probability, 3) ?? 0 } : [])),
    provider: id(row.provider),
    latencyMs: number(row.latencyMs, 0),
    usd: number(row.usd, 4),
    inputTokens: number(row.inputTokens, 0),
    outputTokens: number(row.outputTokens, 0),
    fallback: id(row.fallback),
    enforcement: id(row.enforcement),
    outcome: id(row.outcome),
    costUsd: number(row.costUsd, 4),
  };
};

export const redactDecisionTrace = (rows: unknown[], secrets: string[]): DecisionTraceEntry[] =>
  rows.map((row) => cleanRow(row, secrets));

export const createDecisionTelemetry = ({ store, secrets }: TraceOptions) => {
  const tally = {
    decisions: 0,
    fallbacks: 0,
    byFallback: {} as Record<string, number>,
    byEnforcement: { model_reallocated: 0, agent_dropped: 0 },
  };

  const write = (site: DecisionSite, fields: Partial<StoredRow>) => {
    try {
      const { outcome: _outcome, costUsd: _cost, ...row } = cleanRow({ at: Date.now(), ...site, ...fields }, secrets());
      store()?.logDecision(row);
    } catch {
      // a row is never worth a decision
    }
  };

  type Result = Pick<StoredRow, 'confidence' | 'guard' | 'latencyMs'> & { refusal: string | null };
  const record = (
    decision: string,
    site: DecisionSite,
    result: Result,
    candidates: string[],
    chosen: string | null,
  ) => {
    const { refusal: fallback, confidence, guard, latencyMs } = result;
    if (fallback === 'engine_off') return; // nothing has happened
    tally[fallback ? 'fallbacks' : 'decisions']++;
    if (fallback) tally.byFallback[fallback] = (tally.byFallback[fallback] ?? 0) + 1;
    write(site, { decision, candidates, chosen, confidence, guard, latencyMs, fallback, provider: chosen && 'ovix' });
  };

  const recorder: Recorder = {
    recordModelRouting: (site, result) => record('which_model', site, result, result.candidatesOffered, result.model),
    recordAgentRouting: (site, result) => record('which_agent', site, result, result.candidatesOffered, result.agentId),
    recordEvaluation: (site, result) => record('next_action', site, result, result.alternatives, result.verdict),
    recordPaneAdmission: (site, result) => record('admit_pane', site, result, result.candidatesOffered, result.outcome),
    recordEnforcement(site, { replacedWith, ...override }) {
      tally.byEnforcement[override.enforcement]++;
      write(site, { ...override, alternatives: replacedWith ? [{ id: replacedWith, probability: 1 }] : [] });
    },
  };
  return { ...recorder, counters: () => structuredClone(tally) };
};

/** The oldest first, each with how its card has ended. The limit counts the rows of all workspaces. */
export const listDecisionTrace = (
  { store, secrets }: TraceOptions,
  { workspaceId, missionId, limit }: { workspaceId: string | null; missionId?: string | undefined; limit: number },
): DecisionTraceEntry[] => {
  const log = store();
  if (!log || !workspaceId) return [];
  const cards = new Map(log.cardOutcomes(workspaceId).map((card) => [card.cardId as unknown, card]));
  const rows = listOf(log.listDecisions(limit))
    .filter((row) => row.workspaceId === workspaceId && (!missionId || row.missionId === missionId))
    .map((row) => ({ ...row, outcome: cards.get(row.cardId)?.outcome, costUsd: cards.get(row.cardId)?.costUsd }));
  return redactDecisionTrace(rows.toReversed(), secrets()).toSorted((a, b) => a.at - b.at);
};
