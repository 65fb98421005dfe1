import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const setup = ({ call, on }: Wire) => ({
  detect: () => call('setup:detectDependencies'),
  install: (ids: Arg<'setup:installDependencies'>['ids']) => call('setup:installDependencies', { ids }),
  onProgress: (listener: Listener<'setup:progress'>) => on('setup:progress', listener),
});
