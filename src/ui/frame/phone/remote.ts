/** The link to paired phones, as the main process last told of it. */
import type {
  RemoteChanged,
  RemoteConnection,
  RemoteDevice,
  RemoteLastEvent,
  RemotePairingView,
  RemoteStatus,
} from '@halvek/shared/ipc/remote';
import { create } from 'zustand';

interface Remote {
  status: RemoteStatus | null;
  pairing: RemotePairingView | null;
  devices: RemoteDevice[];
  lastEvent: RemoteLastEvent | null;
  /** The link can't be used: the first calls to it failed. */
  unavailable: 'ipc-failed' | null;
  syncOpen: boolean;
  applyChanged: (event: RemoteChanged) => void;
  seed: (status: RemoteStatus, devices: RemoteDevice[]) => void;
  applyPairing: (pairing: RemotePairingView) => void;
  setUnavailable: (reason: 'ipc-failed') => void;
  openSync: () => void;
  closeSync: () => void;
}

export const useRemote = create<Remote>()((set) => ({
  status: null,
  pairing: null,
  devices: [],
  lastEvent: null,
  unavailable: null,
  syncOpen: false,
  applyChanged: ({ status, pairing, devices, lastEvent = null }) =>
    set({ status, pairing, devices, lastEvent, unavailable: null }),
  seed: (status, devices) => set({ status, devices, unavailable: null }),
  applyPairing: (pairing) => set({ pairing }),
  setUnavailable: (unavailable) => set({ unavailable, status: null }),
  openSync: () => set({ syncOpen: true }),
  closeSync: () => set({ syncOpen: false }),
}));

/** Keeps the link's state current; returns what ends it. A push that comes before the first answers wins over them. */
export const subscribeRemote = (): (() => void) => {
  const { applyChanged, seed, setUnavailable } = useRemote.getState();
  const isUnknown = () => useRemote.getState().status === null;
  const end = evu.remote.onChanged(applyChanged);
  Promise.all([evu.remote.status(), evu.remote.listDevices()]).then(
    ([status, devices]) => isUnknown() && seed(status, devices),
    () => isUnknown() && setUnavailable('ipc-failed'),
  );
  return end;
};

export const CONNECTION_ACCENT: Readonly<Record<RemoteConnection, string>> = {
  online: 'var(--color-online)',
  connecting: 'var(--color-dim)',
  offline: 'var(--color-faint)',
  error: 'var(--color-error)',
};

/** Why the link is in error, where trying again later would not mend it. */
export const causeOf = (status: RemoteStatus | null): string | null => {
  if (status?.takenOver) return 'TAKEN_OVER';
  return status?.notConfigured ? 'REMOTE_NOT_CONFIGURED' : null;
};

/** What a failure says to the person; the link's own words are for the log. */
export const remoteErrorI18nKey = (code: string) => {
  switch (code) {
    case 'REMOTE_NOT_CONFIGURED':
      return 'syncMobile.errors.notConfigured';
    case 'UNAUTHORIZED':
      return 'syncMobile.errors.wrongKey';
    case 'REMOTE_VAULT_LOCKED':
      return 'syncMobile.errors.vaultLocked';
    case 'TAKEN_OVER':
      return 'syncMobile.errors.takenOver';
    case 'SERVER_UNREACHABLE':
      return 'syncMobile.errors.unreachable';
    case 'PAIRING_RATE_LIMITED':
      return 'syncMobile.errors.rateLimited';
    case 'PAIRING_NOT_ALLOWED':
      return 'syncMobile.errors.notAllowed';
    default:
      return 'syncMobile.errors.unknown';
  }
};
