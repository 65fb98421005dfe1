/** The app's records as a phone gets them, cut to what an envelope holds. */
import { columnRole } from '@halvek/shared/domain/columnRole';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Task } from '@halvek/shared/domain/task';
import { cutText } from '@halvek/shared/values';
import type { StateView } from '../../state/index.ts';
import type { MissionChatMessage } from '../../state/missions/chatMessage.ts';
import { REMOTE_LIMITS } from '../wire/limits.ts';
import type { RemoteBoard, RemoteMissionMessage, RemoteMissionSummary, RemoteSnapshot } from '../wire/records.ts';

/** The rest is for the envelope around the page. */
const MESSAGES_PAGE_BUDGET_BYTES = REMOTE_LIMITS.envelopePlaintextMaxBytes - 4096;
const TRUNCATED_SUFFIX = '…[truncated]';

const epochMs = (time: number) => Math.max(0, Math.trunc(time));
const updatedAt = ({ finishedAt, startedAt }: Readonly<Mission>) => epochMs(finishedAt ?? startedAt);
const byOrder = (a: { order: number }, b: { order: number }) => a.order - b.order;

/** `tasks` are the mission's own. */
export const toMissionSummary = (mission: Readonly<Mission>, tasks: readonly Task[]): RemoteMissionSummary => {
  const { id, workspaceId, name, status, usd } = mission;
  const counted = (wanted: Task['status']) => tasks.filter((task) => task.status === wanted).length;
  return {
    id,
    workspaceId,
    name,
    status,
    costUsd: Math.max(0, usd),
    updatedAt: updatedAt(mission),
    tasks: { total: tasks.length, done: counted('done'), running: counted('running') },
  };
};

export const toRemoteSnapshot = (snapshot: StateView): RemoteSnapshot => {
  const tasks = Map.groupBy(snapshot.tasks, ({ missionId }) => missionId);
  return {
    workspaces: snapshot.workspaces
      .filter(({ closed }) => !closed)
      .map(({ id, name }) => ({ id, name, active: id === snapshot.activeWorkspaceId })),
    missions: snapshot.missions
      .filter(({ archived }) => !archived)
      .sort((a, b) => updatedAt(b) - updatedAt(a))
      .slice(0, REMOTE_LIMITS.snapshotMaxMissions)
      .map((mission) => toMissionSummary(mission, tasks.get(mission.id) ?? [])),
    panes: snapshot.panes
      .filter(({ closedAt }) => closedAt === null)
      .slice(0, REMOTE_LIMITS.snapshotMaxPanes)
      .map(({ id, missionId, workspaceId, label: title, agentId, engine, status }) => ({
        id,
        missionId,
        workspaceId,
        title,
        agentId,
        engine,
        status,
      })),
  };
};

export const toRemoteBoard = ({ boardColumns, boardCards, panes }: StateView, missionId: string): RemoteBoard => ({
  columns: boardColumns
    .filter((column) => column.missionId === missionId)
    .sort(byOrder)
    .map((column) => ({
      id: column.id,
      title: column.title,
      role: columnRole(column) ?? 'backlog',
      cards: boardCards
        .filter((card) => card.missionId === missionId && card.columnId === column.id)
        .sort(byOrder)
        .map(({ id, title, type, assigneePaneId }) => ({
          id,
          title,
          type,
          assignee: panes.find((pane) => pane.id === assigneePaneId)?.label ?? null,
        })),
    })),
});

export const toRemoteMessage = ({
  id,
  role,
  text,
  attachments = [],
  at,
}: MissionChatMessage): RemoteMissionMessage => ({
  id,
  role,
  text: cutText(text, REMOTE_LIMITS.missionTextMaxChars),
  attachments: attachments.map((file) => ({ id: file.id, name: file.name, mime: file.mime })),
  at: epochMs(at),
});

const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value));

/** The largest number up to `max` that fits; 0 when none does. */
const largest = (max: number, fits: (count: number) => boolean) => {
  let [low, high] = [0, max];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
};

/** Attachments go first, then the end of the text. */
const truncateMessage = (message: RemoteMissionMessage, budget: number): RemoteMissionMessage => {
  const { text, attachments } = message;
  const cut = (characters: number, files: number) => ({
    ...message,
    text: cutText(text, characters) + TRUNCATED_SUFFIX,
    attachments: attachments.slice(0, files),
  });
  const fits = (characters: number, files: number) => jsonBytes(cut(characters, files)) <= budget;
  const characters = largest(text.length, (count) => fits(count, 0));
  return cut(
    characters,
    characters < text.length ? 0 : largest(attachments.length, (count) => fits(characters, count)),
  );
};

/** As many from one end of the list as limit and budget allow, and one at least. List and page ascend in time. */
export const pageMessages = (
  messages: readonly RemoteMissionMessage[],
  end: 'oldest' | 'newest',
  limit: number,
  budget = MESSAGES_PAGE_BUDGET_BYTES,
) => {
  const picked: RemoteMissionMessage[] = [];
  let left = budget - jsonBytes({ messages: [], hasMore: false });
  for (const message of end === 'oldest' ? messages.slice(0, limit) : messages.slice(-limit).reverse()) {
    const cost = jsonBytes(message) + (picked.length > 0 ? 1 : 0);
    if (cost > left) {
      if (picked.length === 0) picked.push(truncateMessage(message, left));
      break;
    }
    picked.push(message);
    left -= cost;
  }
  return { messages: end === 'oldest' ? picked : picked.reverse(), hasMore: messages.length > picked.length };
};

export const splitChunks = (text: string, max: number): string[] => {
  const pieces: string[] = [];
  for (let rest = text; rest; rest = rest.slice(pieces.at(-1)!.length)) pieces.push(cutText(rest, max) || rest[0]!);
  return pieces;
};
