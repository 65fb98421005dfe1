import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { RemoteStatus } from '@halvek/shared/ipc/remote';
import type { Window } from '../../runtime/window.ts';
import type { AppState } from '../state/index.ts';
import type { RemoteLinkService } from './link.ts';
import { RemoteError } from './remoteError.ts';

interface PhoneOptions {
  state: Pick<AppState, 'broadcast' | 'getSettings' | 'settings'>;
  getWindow: () => Window | null;
  /** Wakes the link. Fails while its vault cannot be read. */
  link: () => Promise<RemoteLinkService>;
  /** As `link`, but null as long as no phone was ever paired: the page asks at each of its loads. */
  linkInUse: () => Promise<RemoteLinkService | null>;
}

export const phoneHandlers = ({
  state,
  getWindow,
  link,
  linkInUse,
}: PhoneOptions): Handlers<Extract<ChannelName, `remote:${string}`>, Window> => {
  const working = () => linkInUse().catch(() => null); // the status says why
  const status = async (): Promise<RemoteStatus> => {
    const idle = { enabled: false, allowPaneControl: state.getSettings().remoteAllowPaneControl };
    try {
      return (await linkInUse())?.status() ?? { ...idle, connection: 'offline' };
    } catch (error) {
      return { ...idle, connection: 'error', reason: (error as Error).message };
    }
  };

  return {
    'remote:status': status,
    'remote:devices:list': async () => (await working())?.listDevices() ?? [],
    'remote:devices:revoke': async ({ mobileDeviceId }) => (await link()).revokeDevice(mobileDeviceId),
    'remote:pairing:start': async (_input, sender) => {
      if (sender !== getWindow()) {
        throw new RemoteError('PAIRING_NOT_ALLOWED', 'Pairing can only be started from the Halvek Evu window.');
      }
      return (await link()).startPairing();
    },
    'remote:pairing:cancel': async () => (await working())?.cancelPairing(),
    'remote:setAllowPaneControl': async ({ allow }) => {
      state.broadcast('state:patch', { settings: state.settings.updateSettings({ remoteAllowPaneControl: allow }) });
      const running = await working();
      if (running) running.paneControlChanged();
      else state.broadcast('remote:changed', { status: await status(), pairing: null, devices: [] });
    },
  };
};
