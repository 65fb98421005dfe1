import { z } from 'zod';
import { Attachment } from '../../domain/attachment.ts';
import { Mission } from '../../domain/mission.ts';
import { channel } from '../channel.ts';
import {
  MissionCreateInput,
  MissionDeleteResult,
  MissionIdInput,
  MissionLeader,
  MissionLeaderInput,
} from '../records.ts';

export const missionChannels = {
  'mission:create': channel(MissionCreateInput, Mission),
  'mission:leader': channel(MissionLeaderInput, MissionLeader),
  'mission:start': channel(MissionIdInput, Mission),
  'mission:pause': channel(MissionIdInput, Mission),
  'mission:resume': channel(MissionIdInput, Mission),
  'mission:abort': channel(MissionIdInput, Mission),
  'mission:archive': channel(MissionIdInput, Mission),
  'mission:delete': channel(MissionIdInput, MissionDeleteResult),
  'mission:skillReview': channel(z.object({ workspaceId: z.string() }), Mission),
  'mission:close': channel(MissionIdInput, Mission),
  'mission:sendMessage': channel(
    MissionIdInput.extend({ text: z.string().min(1), attachments: z.array(Attachment).optional() }),
    z.object({
      accepted: z.boolean(),
      reopened: z.boolean().optional(),
      blocked: z.literal('budget').optional(),
      message: z.string().optional(), // why no maestro reads it yet, in the person's language
    }),
  ),
  'mission:setBudget': channel(MissionIdInput.extend({ maxUsd: z.number().positive().nullable() }), Mission),
};
