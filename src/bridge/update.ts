import type { Listener, Wire } from './wire.ts';

export const update = ({ call, on }: Wire) => ({
  getStatus: () => call('update:getStatus'),
  check: () => call('update:check'),
  download: () => call('update:download'),
  install: () => call('update:install'),
  openDownload: () => call('update:openPage', { page: 'download' }),
  openReleaseNotes: () => call('update:openPage', { page: 'release-notes' }),
  onChanged: (listener: Listener<'update:changed'>) => on('update:changed', listener),
});
