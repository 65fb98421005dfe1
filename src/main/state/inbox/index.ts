import type { StateContext } from '../core/context.ts';

/** A report of an executor that waits for the maestro. */
export interface InboxEntry {
  id: string;
  missionId: string;
  paneId: string;
  paneLabel: string;
  status: 'progress' | 'done' | 'blocked' | 'failed';
  summary: string;
  cardId: string | null;
  needsDecision: string | null;
  createdAt: number;
  read: boolean;
  /** Advice that came with the report, unchanged. */
  suggestedNextAction?: unknown;
}

/** Reports of executors that wait for the maestro. */
export interface Inbox {
  inboxUnread(missionId: string): InboxEntry[];
  /** Tells the live maestro something and shows it in its pane. False: there is none. */
  tellMaestro(missionId: string, text: string, echoLabel?: string): boolean;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createInbox = (_ctx: StateContext): Inbox => ({ inboxUnread: notBuilt, tellMaestro: notBuilt });
