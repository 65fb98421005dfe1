import { z } from 'zod';
import { ProjectMemoryCommit, ProjectMemoryTree } from '../../domain/projectMemory.ts';
import { channel } from '../channel.ts';

const workspaceId = z.string().optional(); // absent: the active one

export const projectMemoryChannels = {
  'projectMemory:read': channel(z.object({ workspaceId }), ProjectMemoryTree),
  'projectMemory:history': channel(
    z.object({ workspaceId, limit: z.number().optional() }),
    z.array(ProjectMemoryCommit),
  ),
  'projectMemory:readAt': channel(z.object({ workspaceId, hash: z.string() }), ProjectMemoryTree),
};
