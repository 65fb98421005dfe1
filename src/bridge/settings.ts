import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const settings = ({ call }: Wire) => ({
  get: () => call('settings:get'),
  set: (patch: Arg<'settings:set'>) => call('settings:set', patch),
});
