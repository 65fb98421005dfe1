import { z } from 'zod';
import { Squad } from '../../domain/squad.ts';
import { channel } from '../channel.ts';
import { SquadCreateInput, SquadDeleteInput } from '../records.ts';

export const squadChannels = {
  'squad:create': channel(SquadCreateInput, Squad),
  'squad:update': channel(Squad, Squad),
  'squad:delete': channel(SquadDeleteInput, z.object({ removed: z.boolean() })),
};
