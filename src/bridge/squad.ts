import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const squad = ({ call }: Wire) => ({
  create: (input: Arg<'squad:create'>) => call('squad:create', input),
  update: (custom: Arg<'squad:update'>) => call('squad:update', custom),
  delete: (squadId: string) => call('squad:delete', { squadId }),
});
