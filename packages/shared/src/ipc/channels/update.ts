import { z } from 'zod';
import { UpdateStatus } from '../../domain/appUpdate.ts';
import { channel } from '../channel.ts';

export const updateChannels = {
  'update:getStatus': channel(z.void(), UpdateStatus),
  'update:check': channel(z.void(), UpdateStatus),
  // The addresses are ours: the UI only chooses between them.
  'update:openPage': channel(
    z.object({ page: z.enum(['download', 'release-notes']) }),
    z.object({ opened: z.boolean() }),
  ),
  'update:download': channel(z.void(), UpdateStatus),
  'update:install': channel(z.void(), z.object({ accepted: z.boolean() })),
};
