/** A phone link that pairs after a while, and an update that downloads, for the fake bridge. */
import type { UpdateStatus } from '@halvek/shared/domain/appUpdate';
import type { RemoteChanged, RemotePairingView } from '@halvek/shared/ipc/remote';
import { type FakeBridge, refuse, type Replies } from './fakeBridge.ts';

const cells = Array.from({ length: 21 * 21 }, (_, index) => [index % 21, Math.floor(index / 21)] as const);
const qrSvg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 21 21" shape-rendering="crispEdges"><path d="${cells
  .filter(([x, y]) => (x * 7 + y * 13 + x * y) % 3 === 0)
  .map(([x, y]) => `M${x} ${y}h1v1h-1z`)
  .join('')}"/></svg>`;

export const remoteReplies = (push: FakeBridge['push']): Replies => {
  let state: RemoteChanged = {
    status: { enabled: true, connection: 'online', allowPaneControl: false },
    pairing: null,
    devices: [
      {
        mobileDeviceId: 'phone-1',
        deviceName: "Ana's phone",
        platform: 'android',
        pairedAt: Date.now() - 9e8,
        lastSeenAt: null,
        online: false,
      },
    ],
  };
  const change = (next: Partial<RemoteChanged>) => {
    state = { ...state, ...next };
    push('remote:changed', structuredClone(state));
  };
  return {
    'remote:status': () => state.status,
    'remote:devices:list': () => state.devices,
    'remote:pairing:start': () => {
      const pairing: RemotePairingView = {
        qrSvg,
        code: '482913',
        codeRotatesAt: Date.now() + 42_000,
        pairingExpiresAt: Date.now() + 300_000,
        deviceName: 'workstation',
        fingerprint: 'K7QM-2XBD-ZL4A-P6TR',
      };
      change({ pairing });
      return pairing;
    },
    'remote:pairing:cancel': () => change({ pairing: null }),
    'remote:setAllowPaneControl': ({ allow }) => change({ status: { ...state.status, allowPaneControl: allow } }),
    'remote:devices:revoke': ({ mobileDeviceId }) =>
      change({ devices: state.devices.filter((device) => device.mobileDeviceId !== mobileDeviceId) }),
  };
};

const MEBIBYTE = 1024 * 1024;

export const updateReplies = (push: FakeBridge['push']): Replies => {
  let status: UpdateStatus = { state: 'up-to-date', currentVersion: '1.4.0', checkedAt: new Date().toISOString() };
  const change = (next: Partial<UpdateStatus>): UpdateStatus => {
    status = { ...status, ...next };
    push('update:changed', status);
    return status;
  };
  const install = { method: 'appimage', supported: true } as const;
  return {
    'update:getStatus': () => status,
    'update:check': () =>
      change({
        state: 'available',
        latestVersion: '1.5.0',
        checkedAt: new Date().toISOString(),
        install: { ...install, phase: 'idle' },
      }),
    'update:download': () => {
      if (!status.latestVersion) refuse('NO_UPDATE', 'There is nothing to download.');
      let percent = 0;
      const timer = setInterval(() => {
        percent += 4;
        const progress = {
          percent,
          transferred: percent * MEBIBYTE,
          total: 100 * MEBIBYTE,
          bytesPerSecond: 16 * MEBIBYTE,
        };
        if (percent < 100) return change({ install: { ...install, phase: 'downloading', progress } });
        clearInterval(timer);
        return change({ install: { ...install, phase: 'downloaded', downloadedVersion: '1.5.0' } });
      }, 250);
      return change({ install: { ...install, phase: 'downloading' } });
    },
    'update:install': () => {
      change({ install: { ...install, phase: 'installing' } });
      return { accepted: true };
    },
    'update:openPage': { opened: true },
  };
};
