/** The app as a phone shows it. */
import { BoardCardType } from '@halvek/shared/domain/board';
import { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import { MissionStatus } from '@halvek/shared/domain/mission';
import { PaneEngine, PaneStatus } from '@halvek/shared/domain/pane';
import { count } from '@halvek/shared/schema';
import { z } from 'zod';
import { RemoteEpochMs, RemoteLocalId as id } from './fields.ts';
import { REMOTE_LIMITS } from './limits.ts';

export const RemoteMissionSummary = z.object({
  id,
  workspaceId: id,
  name: z.string(),
  status: MissionStatus,
  costUsd: z.number().min(0),
  updatedAt: RemoteEpochMs,
  tasks: z.object({ total: count(), done: count(), running: count() }),
});
export type RemoteMissionSummary = z.infer<typeof RemoteMissionSummary>;

const RemotePane = z.object({
  id,
  missionId: id.nullable(),
  workspaceId: id,
  title: z.string(),
  agentId: z.string().nullable(),
  engine: PaneEngine,
  status: PaneStatus,
});

export const RemoteSnapshot = z.object({
  workspaces: z.array(z.object({ id, name: z.string(), active: z.boolean() })),
  missions: z.array(RemoteMissionSummary).max(REMOTE_LIMITS.snapshotMaxMissions),
  panes: z.array(RemotePane).max(REMOTE_LIMITS.snapshotMaxPanes),
});
export type RemoteSnapshot = z.infer<typeof RemoteSnapshot>;

const RemoteBoardCard = z.object({ id, title: z.string(), type: BoardCardType, assignee: z.string().nullable() });

export const RemoteBoard = z.object({
  columns: z.array(z.object({ id, title: z.string(), role: BoardColumnRole, cards: z.array(RemoteBoardCard) })),
});
export type RemoteBoard = z.infer<typeof RemoteBoard>;

export const RemoteMissionMessage = z.object({
  id,
  role: z.enum(['user', 'maestro', 'system']),
  text: z.string(),
  attachments: z.array(z.object({ id, name: z.string(), mime: z.string() })),
  at: RemoteEpochMs,
});
export type RemoteMissionMessage = z.infer<typeof RemoteMissionMessage>;

export interface RemoteEvents {
  'snapshot.changed': RemoteSnapshot;
  'mission.message': { missionId: string; message: RemoteMissionMessage };
  'pane.output': { paneId: string; chunk: string };
  'remote.revoked': Record<string, never>;
}
