import { z } from 'zod';
import { FigmaSource } from '../../domain/integrations.ts';
import { Workspace } from '../../domain/workspace.ts';
import { trimmedText } from '../../schema.ts';
import { channel } from '../channel.ts';
import { WorkspaceActivateResult, WorkspaceCloseResult, WorkspaceInspection, WorkspaceOpenInput } from '../records.ts';
import { SnapshotReply } from '../snapshot.ts';

const WorkspaceIdInput = z.object({ workspaceId: z.string() });

export const workspaceChannels = {
  'workspace:open': channel(WorkspaceOpenInput, SnapshotReply),
  'workspace:pick': channel(z.void(), z.string().nullable()),
  'workspace:inspect': channel(WorkspaceOpenInput, WorkspaceInspection),
  'workspace:activate': channel(WorkspaceIdInput, WorkspaceActivateResult), // no snapshot: a tab switch must be quick
  'workspace:close': channel(WorkspaceIdInput, WorkspaceCloseResult),
  'workspace:skillReviewOffered': channel(WorkspaceIdInput, Workspace),
  'workspace:setAppUrl': channel(
    WorkspaceIdInput.extend({ appUrl: trimmedText(2048).nullable() }),
    z.object({ appUrl: z.string().nullable() }),
  ),
  'workspace:setFigmaSources': channel(WorkspaceIdInput.extend({ sources: z.array(FigmaSource) }), Workspace),
};
