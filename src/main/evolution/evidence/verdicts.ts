/** How a piece of work turned out. */
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type {
  AgentExecution,
  ExecutionFailureCategory,
  ExecutionOutcome,
} from '@halvek/shared/domain/evolution/execution';
import type { PaneStatus } from '@halvek/shared/domain/pane';

export type Gate = 'qa' | 'security';
export type Verdict = { outcome: ExecutionOutcome; failureCategory: ExecutionFailureCategory | null };

export const ended = (outcome: Exclude<ExecutionOutcome, 'failure'>): Verdict => ({ outcome, failureCategory: null });
export const failed = (failureCategory: ExecutionFailureCategory): Verdict => ({ outcome: 'failure', failureCategory });

export const gateOf = (role: BoardColumnRole | null): Gate | null => {
  if (role === 'qa_wait' || role === 'qa_test') return 'qa';
  return role === 'sec_wait' || role === 'sec_test' ? 'security' : null;
};

export const acceptedOutcome = (row: AgentExecution): Verdict =>
  ended(row.qaFailed + row.securityFailed + row.rework === 0 ? 'success' : 'partial');

export const rejectionOf = (row: AgentExecution, gate: Gate | null): Verdict => {
  const bySecurity = gate ? gate === 'security' : row.securityFailed > 0 && row.qaFailed === 0;
  return failed(bySecurity ? 'security_rejected' : 'qa_rejected');
};

/** When its pane closes or its mission ends. null: its card waits for a gate. */
export const closingVerdict = (
  row: AgentExecution,
  paneStatus: PaneStatus | undefined,
  cardRole: BoardColumnRole | null,
): Verdict | null => {
  if (row.role === 'gate') {
    if (row.qaPassed + row.qaFailed + row.securityPassed + row.securityFailed > 0) return ended('success');
    if (paneStatus === 'error') return failed('pane_error');
    return row.cardId ? failed('abandoned') : ended('unknown');
  }
  if (cardRole === 'done') return acceptedOutcome(row);
  if (cardRole === 'bug') return rejectionOf(row, null);
  if (gateOf(cardRole)) return null;
  if (paneStatus === 'error') return failed('pane_error');
  if (row.reports.failed > 0) return failed('reported_failed');
  if (row.reports.blocked > 0) return failed('reported_blocked');
  if (row.cardId) return failed('abandoned'); // a report alone is no delivery
  return ended(row.reports.done > 0 ? 'success' : 'unknown');
};
