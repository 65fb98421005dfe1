import { useCallback, useEffect, useRef, useState } from 'react';
import { type BridgeError, parseBrowserError } from '../../kit/index.ts';
import { currentText } from '../../texts.ts';
import { isNewEvent, pairingState } from './pairing.ts';
import { causeOf, useRemote } from './remote.ts';

export const SUCCESS_AUTOCLOSE_MS = 3000;

/** One opening of the pairing dialog. Its end cancels the pairing. */
export const usePairing = () => {
  const { status, pairing, unavailable } = useRemote();
  const [starting, setStarting] = useState(false);
  const [failure, setFailure] = useState<BridgeError | null>(null);
  const [pairedWith, setPairedWith] = useState<string | null>(null);
  const [hadPairing, setHadPairing] = useState(pairing !== null);
  const [claimed, setClaimed] = useState(false);

  const start = useCallback(async () => {
    setStarting(true);
    setFailure(null);
    setHadPairing(false);
    try {
      useRemote.getState().applyPairing(await evu.remote.startPairing());
      setHadPairing(true);
    } catch (error) {
      setFailure(parseBrowserError(error));
    } finally {
      setStarting(false);
    }
  }, []);

  useEffect(() => {
    let closing: ReturnType<typeof setTimeout> | undefined;
    let lapse: ReturnType<typeof setTimeout> | undefined;
    const end = useRemote.subscribe((state, before) => {
      if (state.pairing) setHadPairing(true);
      if (state.pairing !== before.pairing) {
        // One that goes before its time has been claimed.
        const left = state.pairing || !before.pairing ? 0 : before.pairing.pairingExpiresAt - Date.now();
        setClaimed(left > 0);
        clearTimeout(lapse);
        if (left > 0) lapse = setTimeout(() => setClaimed(false), left);
      }
      if (!state.lastEvent || !before.status || !isNewEvent(before, state)) return;
      const { type, deviceName, message = '' } = state.lastEvent;
      if (type === 'error') setFailure({ code: 'UNKNOWN', message });
      if (type !== 'paired') return;
      setPairedWith(deviceName ?? currentText()('syncMobile.success.fallbackName'));
      clearTimeout(closing);
      closing = setTimeout(state.closeSync, SUCCESS_AUTOCLOSE_MS);
    });
    return () => {
      end();
      clearTimeout(closing);
      clearTimeout(lapse);
      evu.remote.cancelPairing().catch(() => {}); // there may be none
    };
  }, []);

  const started = useRef(false);
  // An error of a link that does not even try is not the server's: the start will say what it is.
  const canStart =
    status !== null && !(status.enabled && status.connection === 'error') && !pairing && !starting && !failure;
  useEffect(() => {
    if (!canStart || started.current) return;
    started.current = true;
    void start();
  }, [canStart, start]);

  const state = pairingState({
    unavailable: unavailable !== null,
    connection: status?.connection ?? null,
    pairedWith,
    failed: failure !== null,
    hasPairing: pairing !== null,
    hadPairing,
    claimed,
    starting,
  });
  const cause = causeOf(status);
  const reason = failure ?? (cause === null ? null : { code: cause });
  return { state, pairing, pairedWith, failure: reason, starting, start };
};
