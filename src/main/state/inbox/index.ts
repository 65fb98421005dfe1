import { randomUUID } from 'node:crypto';
import { activityKind, type BoardActivityEntry, type BoardCard } from '@halvek/shared/domain/board';
import { userEcho } from '../../panes/echo.ts';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';
import type { InboxEntry, ReportStatus, StoredReport, SuggestedNextAction } from './entry.ts';

type Uses = 'board' | 'maestroPanes' | 'maestros' | 'missionLists' | 'missions' | 'observers' | 'panes';

export interface InboxReport {
  missionId: string;
  /** "evu" when the system itself reports. */
  paneId: string;
  status: ReportStatus;
  summary: string;
  cardId?: string | null | undefined;
  needsDecision?: string | null | undefined;
  suggestedNextAction?: SuggestedNextAction | undefined;
}

/** Reports of executors that wait for their maestro, and the way back to it. */
export interface Inbox {
  /** It is stored when this returns. `reserveId`: it takes the place of that reserve. */
  inboxPush(report: InboxReport, reserveId?: string): InboxEntry;
  /** Keeps a report that is true only if the app ends before it is withdrawn or replaced. Returns its id. */
  inboxReserve(report: InboxReport): string;
  inboxWithdraw(missionId: string, reserveId: string): void;
  inboxUnread(missionId: string): InboxEntry[];
  /** Copies, oldest first, as they were before `markRead` took effect. */
  inboxList(missionId: string, options?: { unreadOnly?: boolean; markRead?: boolean }): InboxEntry[];
  /** Tells the live maestro something and shows it in its pane. False: there is none. */
  tellMaestro(missionId: string, text: string, echoLabel?: string): boolean;
  /** An agent of the mission has called a tool: the mission moves. */
  noteMissionActivity(caller: { missionId?: string | null | undefined; paneId?: string | null | undefined }): void;
}

/** Older reports are dropped, read or not. */
export const MAX_INBOX_PER_MISSION = 100;

const RETRY_MS = 10_000;

/** What panes have reported on the card since it was last moved. */
const reportsOn = ({ activity }: Pick<BoardCard, 'activity'>) =>
  activity
    .slice(activity.findLastIndex((entry) => activityKind(entry) === 'move') + 1)
    .filter((entry) => activityKind(entry) === 'report');

/** A report that the work on a card has ended. */
const tellsEnd = (entry: BoardActivityEntry) =>
  activityKind(entry) === 'report' && /^report \[(?:done|failed)\]/.test(entry.message);

/** Whether a pane has reported the end of its work on the card after this time. */
export const hasEndedSince = ({ activity }: Pick<BoardCard, 'activity'>, time: number): boolean =>
  activity.some((entry) => entry.at > time && tellsEnd(entry));

/** The labels of the panes that have since reported the end of their work on the card. */
export const finishedWith = (card: Pick<BoardCard, 'activity'>): string[] =>
  reportsOn(card)
    .filter(tellsEnd)
    .map(({ actor }) => actor);

/** Whether the last that the pane has reported on the card is that it can't go on. */
export const isBlockedOn = (card: Pick<BoardCard, 'activity'>, label: string): boolean =>
  reportsOn(card)
    .findLast(({ actor }) => actor === label)
    ?.message.startsWith('report [blocked]') ?? false;

export const createInbox = ({ state, now }: StateContext<Uses>): Inbox => {
  const inboxes = new Map<string, StoredReport[]>();
  /** Missions whose reports are only in memory, as the disk may be full. */
  const unsaved = new Set<string>();

  const allOf = (missionId: string): StoredReport[] => {
    let all = inboxes.get(missionId);
    if (!all) {
      all = state.missionLists.getMissionReports(missionId);
      for (const entry of all) delete entry.isReserve; // who would have withdrawn it has ended with the last run
      inboxes.set(missionId, all);
    }
    return all;
  };

  const entriesOf = (missionId: string, unreadOnly: boolean): InboxEntry[] =>
    allOf(missionId).filter(({ read, isReserve }) => !isReserve && !(unreadOnly && read));

  const keep = (missionId: string, all: StoredReport[]) => {
    inboxes.set(missionId, all);
    if (!state.missions.findMission(missionId)) return; // deleted: nobody will read them
    try {
      state.missionLists.putMissionReports(missionId, all);
    } catch (error) {
      console.error(`[inbox] reports of mission ${missionId} were not saved; trying again:`, error);
      if (unsaved.has(missionId)) return;
      unsaved.add(missionId);
      const again = () => {
        unsaved.delete(missionId);
        keep(missionId, allOf(missionId));
      };
      setTimeout(again, RETRY_MS).unref();
    }
  };

  const entryOf = ({
    missionId,
    paneId,
    status,
    summary,
    cardId = null,
    needsDecision = null,
    suggestedNextAction,
  }: InboxReport): InboxEntry => ({
    id: randomUUID(),
    missionId,
    paneId,
    paneLabel: state.panes.findPane(paneId)?.label ?? paneId,
    status,
    summary,
    cardId,
    needsDecision,
    createdAt: now(),
    read: false,
    ...(suggestedNextAction && { suggestedNextAction }),
  });

  const noteOnCard = ({ missionId, cardId, paneLabel, status, summary, createdAt: at }: InboxEntry) => {
    const card = state.board.findBoardCard(cardId);
    if (card?.missionId !== missionId) return;
    card.activity.push({ at, actor: paneLabel, message: `report [${status}]: ${summary}`, kind: 'report' });
    card.updatedAt = at;
    state.board.pushBoard([card.id]);
  };

  return {
    inboxPush(report, reserveId) {
      const entry = entryOf(report);
      const { missionId } = entry;
      const all: StoredReport[] = [...allOf(missionId).filter(({ id }) => id !== reserveId), entry];
      const old = all.filter(({ isReserve }) => !isReserve).slice(0, -MAX_INBOX_PER_MISSION);
      keep(
        missionId,
        all.filter((one) => !old.includes(one)),
      );
      state.observers.reported(entry);
      noteOnCard(entry);
      return entry;
    },

    inboxReserve(report) {
      const entry = entryOf(report);
      keep(entry.missionId, [...allOf(entry.missionId), { ...entry, isReserve: true }]);
      return entry.id;
    },

    inboxWithdraw(missionId, reserveId) {
      const others = allOf(missionId).filter(({ id }) => id !== reserveId);
      keep(missionId, others);
    },

    inboxUnread: (missionId) => entriesOf(missionId, true).map((entry) => ({ ...entry })),

    inboxList(missionId, { unreadOnly = false, markRead = false } = {}) {
      const entries = entriesOf(missionId, unreadOnly);
      const copies = entries.map((entry) => ({ ...entry }));
      if (markRead && entries.some(({ read }) => !read)) {
        for (const entry of entries) entry.read = true;
        keep(missionId, allOf(missionId));
      }
      return copies;
    },

    tellMaestro(missionId, text, echoLabel = say('viaBoard')) {
      const isTaken = state.maestros.liveMaestro(missionId)?.send(text) ?? false;
      if (isTaken) {
        const shown = text.replaceAll('\n', '\r\n'); // a terminal needs both
        state.maestroPanes?.push(missionId, userEcho(shown, echoLabel));
        state.maestroPanes?.setStatus(missionId, 'thinking');
      }
      return isTaken;
    },

    noteMissionActivity({ missionId, paneId }) {
      const active = missionId ?? (paneId ? state.panes.findPane(paneId)?.missionId : null);
      if (active) state.observers.appToolCalled(active);
    },
  };
};
