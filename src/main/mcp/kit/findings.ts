import { activityKind, type BoardCard, type BoardColumn } from '@halvek/shared/domain/board';
import { columnRole, GATE_COLUMN_ROLES } from '@halvek/shared/domain/columnRole';

/** What its checkers have found on a card that has come back from them, for whoever mends it. Empty for any other card. */
export const findingsOn = (
  { missionId, activity, securityGate }: Pick<BoardCard, 'missionId' | 'activity' | 'securityGate'>,
  columns: readonly BoardColumn[],
): string => {
  const own = columns.filter((column) => column.missionId === missionId);
  const roles = new Map(own.map((column) => [`moved to "${column.title}"`, columnRole(column)]));
  const moves = activity.flatMap((entry, at) =>
    activityKind(entry) === 'move' ? [{ at, role: roles.get(entry.message) ?? null }] : [],
  );
  const returned = moves.findLastIndex(({ role }) => role === 'bug');
  const isOnItsWay = moves.slice(returned + 1).some(({ role }) => role === 'done' || GATE_COLUMN_ROLES.includes(role));
  if (returned === -1 || isOnItsWay) return '';

  const handedIn = moves
    .slice(0, returned)
    .findLast(({ role }) => role !== 'bug' && role !== 'qa_test' && role !== 'sec_test');
  const said = activity
    .slice((handedIn?.at ?? -1) + 1)
    .filter((entry) => activityKind(entry) === 'note' || entry.message.startsWith('report [failed]'))
    .map(({ actor, message }) => `${actor}: ${message}`);
  const verdict =
    securityGate?.status === 'failed'
      ? [securityGate.summary, ...securityGate.findings.map((one) => `${one.severity}: ${one.title}. ${one.detail}`)]
      : [];
  const found = [...new Set([...verdict, ...said])].map((line) => `- ${line}`);
  return found.length > 0 ? ['The card has come back from its review. What was found:', ...found].join('\n') : '';
};
