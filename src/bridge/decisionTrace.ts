import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const decisionTrace = ({ call }: Wire) => ({
  list: (input: Arg<'decisionTrace:list'>) => call('decisionTrace:list', input),
});
