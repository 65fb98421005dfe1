/** What the pairing dialog shows, worked out from the link's state and from what happened since the dialog opened. */
import type { RemoteConnection, RemoteDevice, RemoteLastEvent } from '@halvek/shared/ipc/remote';
import { sameValue } from '../../store/reconcile.ts';

type PairingState = 'unavailable' | 'connecting' | 'success' | 'unreachable' | 'waiting' | 'claimed' | 'expired';

interface PairingFacts {
  unavailable: boolean;
  connection: RemoteConnection | null; // null: no status yet
  pairedWith: string | null;
  failed: boolean;
  hasPairing: boolean;
  hadPairing: boolean; // since it opened or was last started
  claimed: boolean; // by a phone that has yet to prove that it scanned the code
  starting: boolean;
}

export const pairingState = (facts: PairingFacts): PairingState => {
  if (facts.unavailable) return 'unavailable';
  if (facts.connection === null) return 'connecting';
  if (facts.pairedWith !== null) return 'success';
  if (facts.failed || facts.connection === 'error') return 'unreachable';
  if (facts.hasPairing) return 'waiting';
  if (!facts.hadPairing || facts.starting) return 'connecting';
  return facts.claimed ? 'claimed' : 'expired';
};

interface Events {
  lastEvent: RemoteLastEvent | null;
  devices: readonly RemoteDevice[];
}

const latestPairing = ({ devices }: Events) => Math.max(0, ...devices.map(({ pairedAt }) => pairedAt));

/**
 * Whether the link's last event happened between two states; every push repeats it, and it carries no number. The same
 * phone may be paired twice: then only the time of its pairing tells.
 */
export const isNewEvent = (before: Events, after: Events): boolean => {
  if (after.lastEvent === null) return false;
  if (after.lastEvent.type === 'paired' && latestPairing(after) > latestPairing(before)) return true;
  // After the page has loaded anew, the first push brings an old event.
  const couldBeOld = before.lastEvent === null && after.lastEvent.type === 'paired';
  return !couldBeOld && !sameValue(before.lastEvent, after.lastEvent);
};

export const CODE_PERIOD_MS = 60_000;

export const secondsUntil = (at: number, now: number): number => Math.max(0, Math.ceil((at - now) / 1000));

/** As an image, so that nothing in it can act on the page. */
export const svgToDataUri = (svg: string): string => {
  const bytes = Array.from(new TextEncoder().encode(svg), (byte) => String.fromCharCode(byte));
  return `data:image/svg+xml;base64,${btoa(bytes.join(''))}`;
};
