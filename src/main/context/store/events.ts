/** The log: the engine's own events, and three kinds of rows that others keep there as JSON. */
import { type ContextEvent, ContextEventKind } from '@halvek/shared/domain/contextEngine/knowledge';
import type { DecisionTraceEntry } from '@halvek/shared/ipc/decisionTrace';
import { cutText } from '@halvek/shared/values';
import { parseStored } from '../../state/repository/rows.ts';
import { columnsOf, type Connection, LIST, where } from './connection.ts';
import type { ContextDecisionOutcome, ContextStore } from './contract.ts';

const OVIX_DECISION_EVENT_KIND = 'ovix_decision';
const BROWSER_AUTOMATE_EVENT_KIND = 'browser_automate';
const DECISION_HISTORY_EVENT_KIND = 'decision_outcome';
const MAX_DETAIL = 2000;

type DecisionRow = Omit<DecisionTraceEntry, 'outcome' | 'costUsd'>;
type Place = Pick<ContextEvent, 'at' | 'workspaceId' | 'missionId'>;

export const eventStore = (file: Connection) => {
  const append = (
    kind: string,
    { at, workspaceId, missionId }: Place,
    detail: string | object,
    hits: number | null = null,
  ) =>
    file.quietly(() => {
      const text = cutText(typeof detail === 'string' ? detail : JSON.stringify(detail), MAX_DETAIL);
      file.insert('ctx_events', { at, kind, workspace_id: workspaceId, mission_id: missionId, detail: text, hits });
    });

  /** The newest first. One that was cut is no JSON any more, and is passed over. */
  const records = <T>(kind: string, limit: number, workspaceId?: string) =>
    file.read([], () => {
      const { sql, values } = where({ 'kind = ?': kind, 'workspace_id = ?': workspaceId });
      return file
        .all<{ detail: string }>(
          `SELECT detail FROM ctx_events ${sql} ORDER BY at DESC, id DESC LIMIT ?`,
          ...values,
          Math.max(0, Math.trunc(limit)),
        )
        .map(({ detail }) => parseStored(detail))
        .filter((record) => typeof record === 'object' && record !== null) as T[];
    });

  return {
    logEvent: (event: Omit<ContextEvent, 'id'>) => append(event.kind, event, event.detail, event.hits),
    listEvents: ({ kind, limit }: Parameters<ContextStore['listEvents']>[0]) =>
      file.read([], () =>
        file.all<ContextEvent>(
          `SELECT ${columnsOf('id at kind workspaceId missionId detail hits')} FROM ctx_events
           WHERE +kind IN ${LIST} ORDER BY id DESC LIMIT ?`,
          JSON.stringify(kind ? [kind] : ContextEventKind.options),
          limit,
        ),
      ),

    logDecision: (row: DecisionRow) => append(OVIX_DECISION_EVENT_KIND, row, row),
    listDecisions: (limit: number) => records<DecisionRow>(OVIX_DECISION_EVENT_KIND, limit),

    logAutomateStep: (entry: { at?: number }, workspaceId: string | null = null, missionId: string | null = null) =>
      append(BROWSER_AUTOMATE_EVENT_KIND, { at: entry.at ?? file.now(), workspaceId, missionId }, entry),
    listAutomateSteps: (limit: number) => records<{ at: number }>(BROWSER_AUTOMATE_EVENT_KIND, limit),

    recordDecisionOutcome: (record: ContextDecisionOutcome) =>
      append(DECISION_HISTORY_EVENT_KIND, { ...record, at: record.recordedAt }, record),
    listDecisionOutcomes: (workspaceId: string, limit = 10_000) =>
      records<ContextDecisionOutcome>(DECISION_HISTORY_EVENT_KIND, limit, workspaceId).filter(
        (record) => record.workspaceId === workspaceId,
      ),
  };
};
