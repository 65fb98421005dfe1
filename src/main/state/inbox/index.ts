import { randomUUID } from 'node:crypto';
import { activityKind, type BoardCard } from '@halvek/shared/domain/board';
import { userEcho } from '../../panes/echo.ts';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';

type Uses = 'board' | 'maestroPanes' | 'maestros' | 'observers' | 'panes';

export type ReportStatus = 'progress' | 'done' | 'blocked' | 'failed';

/** What an evaluation of the work advises the maestro to do next. */
export interface SuggestedNextAction {
  verdict: 'SUCCESS' | 'RETRY' | 'CHANGE_MODEL' | 'CHANGE_AGENT' | 'ESCALATE_TO_MAESTRO';
  model: string | null;
  agent: string | null;
  confidence: number;
  /** Why a change that would have been better is not possible. */
  downgraded: 'no_other_model' | 'no_other_agent' | null;
}

/** A report of an executor that waits for the maestro. */
export interface InboxEntry {
  id: string;
  missionId: string;
  paneId: string;
  paneLabel: string;
  status: ReportStatus;
  summary: string;
  cardId: string | null;
  /** What the maestro has to answer. */
  needsDecision: string | null;
  createdAt: number;
  read: boolean;
  suggestedNextAction?: SuggestedNextAction;
}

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

/** Reports of executors that wait for their maestro, and the way back to it. Kept in memory only. */
export interface Inbox {
  inboxPush(report: InboxReport): InboxEntry;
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

/** The labels of the panes that have reported the end of their work on the card, since it was last moved. */
export const finishedWith = ({ activity }: Pick<BoardCard, 'activity'>): string[] =>
  activity
    .slice(activity.findLastIndex((entry) => activityKind(entry) === 'move') + 1)
    .filter((entry) => activityKind(entry) === 'report' && /^report \[(?:done|failed)\]/.test(entry.message))
    .map(({ actor }) => actor);

export const createInbox = ({ state, now }: StateContext<Uses>): Inbox => {
  const inboxes = new Map<string, InboxEntry[]>();

  const entriesOf = (missionId: string, unreadOnly: boolean) =>
    (inboxes.get(missionId) ?? []).filter(({ read }) => !unreadOnly || !read);

  const noteOnCard = ({ missionId, cardId, paneLabel, status, summary, createdAt: at }: InboxEntry) => {
    const card = state.board.findBoardCard(cardId);
    if (card?.missionId !== missionId) return;
    card.activity.push({ at, actor: paneLabel, message: `report [${status}]: ${summary}`, kind: 'report' });
    card.updatedAt = at;
    state.board.pushBoard([card.id]);
  };

  return {
    inboxPush({ missionId, paneId, status, summary, cardId = null, needsDecision = null, suggestedNextAction }) {
      const at = now();
      const entry: InboxEntry = {
        id: randomUUID(),
        missionId,
        paneId,
        paneLabel: state.panes.findPane(paneId)?.label ?? paneId,
        status,
        summary,
        cardId,
        needsDecision,
        createdAt: at,
        read: false,
        ...(suggestedNextAction && { suggestedNextAction }),
      };
      state.observers.reported(entry);
      inboxes.set(missionId, [...entriesOf(missionId, false), entry].slice(-MAX_INBOX_PER_MISSION));
      noteOnCard(entry);
      return entry;
    },

    inboxUnread: (missionId) => entriesOf(missionId, true).map((entry) => ({ ...entry })),

    inboxList(missionId, { unreadOnly = false, markRead = false } = {}) {
      const entries = entriesOf(missionId, unreadOnly);
      const copies = entries.map((entry) => ({ ...entry }));
      if (markRead) for (const entry of entries) entry.read = true;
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
