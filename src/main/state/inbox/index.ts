import type { StateContext } from '../core/context.ts';

export type ReportStatus = 'progress' | 'done' | 'blocked' | 'failed';

/** What an evaluation of the work advises the maestro to do next. */
export interface SuggestedNextAction {
  verdict: 'SUCCESS' | 'RETRY' | 'CHANGE_MODEL' | 'CHANGE_AGENT' | 'ESCALATE_TO_MAESTRO';
  model: string | null;
  agent: string | null;
  confidence: number;
  downgraded: boolean;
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

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createInbox = (_ctx: StateContext): Inbox => ({
  inboxPush: notBuilt,
  inboxUnread: notBuilt,
  inboxList: notBuilt,
  tellMaestro: notBuilt,
  noteMissionActivity: notBuilt,
});
