import { z } from 'zod';
import { channel } from '../channel.ts';
import {
  RemoteDevice,
  RemotePairingView,
  RemoteRevokeDeviceInput,
  RemoteSetAllowPaneControlInput,
  RemoteStatus,
} from '../remote.ts';

export const REMOTE_CHANNELS = {
  'remote:status': channel(z.void(), RemoteStatus),
  'remote:pairing:start': channel(z.void(), RemotePairingView),
  'remote:pairing:cancel': channel(z.void(), z.void()),
  'remote:devices:list': channel(z.void(), z.array(RemoteDevice)),
  'remote:devices:revoke': channel(RemoteRevokeDeviceInput, z.void()),
  'remote:setAllowPaneControl': channel(RemoteSetAllowPaneControlInput, z.void()),
};
