import type { Listener, Wire } from './wire.ts';

export const remote = ({ call, on }: Wire) => ({
  status: () => call('remote:status'),
  startPairing: () => call('remote:pairing:start'),
  cancelPairing: () => call('remote:pairing:cancel'),
  listDevices: () => call('remote:devices:list'),
  revokeDevice: (mobileDeviceId: string) => call('remote:devices:revoke', { mobileDeviceId }),
  setAllowPaneControl: (allow: boolean) => call('remote:setAllowPaneControl', { allow }),
  onChanged: (listener: Listener<'remote:changed'>) => on('remote:changed', listener),
});
