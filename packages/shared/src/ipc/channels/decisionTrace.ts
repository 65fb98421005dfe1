import { z } from 'zod';
import { channel } from '../channel.ts';
import { DecisionTraceEntry } from '../decisionTrace.ts';

export const decisionTraceChannels = {
  'decisionTrace:list': channel(
    z.object({
      workspaceId: z.string().optional(), // absent: the active one
      missionId: z.string().optional(),
      limit: z.int().min(1).max(500).default(200), // of all workspaces, before the others are left out
    }),
    z.array(DecisionTraceEntry),
  ),
};
