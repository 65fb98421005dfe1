import type { RemotePairingView } from '@halvek/shared/ipc/remote';
import { CircleAlert, CircleCheck, Clock, RefreshCw, TriangleAlert } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { Button, Dialog, useTicker } from '../../kit/index.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useText } from '../../texts.ts';
import { CODE_PERIOD_MS, secondsUntil, svgToDataUri } from './pairing.ts';
import { remoteErrorI18nKey, useRemote } from './remote.ts';
import { usePairing } from './usePairing.ts';

/** The dialog that pairs a phone. */
export function SyncMobileModal() {
  return useRemote((state) => state.syncOpen) && <PairingDialog />;
}

/** Failures that are not the server's. */
const FAILURE_TITLES: Record<string, 'refusedTitle' | 'unavailableTitle' | 'takenOverTitle'> = {
  PAIRING_RATE_LIMITED: 'refusedTitle',
  PAIRING_NOT_ALLOWED: 'refusedTitle',
  REMOTE_NOT_CONFIGURED: 'unavailableTitle',
  UNAUTHORIZED: 'unavailableTitle',
  REMOTE_VAULT_LOCKED: 'unavailableTitle',
  TAKEN_OVER: 'takenOverTitle',
};

function PairingDialog() {
  const t = useText();
  const { state, pairing, pairedWith, failure, starting, start } = usePairing();
  useSuspendNativeViews(true);
  const restart = (event: MouseEvent) => {
    event.currentTarget.closest<HTMLElement>('[role=dialog]')?.focus(); // the button goes, and Escape has to work on
    void start();
  };
  return (
    <Dialog title={t('syncMobile.title')} onClose={useRemote.getState().closeSync}>
      <div className="pairing-body">
        {state === 'unavailable' && (
          <StateMessage
            icon={<TriangleAlert className="icon" />}
            tone="var(--color-warn)"
            title={t('syncMobile.states.unavailableTitle')}
            body={t('syncMobile.states.unavailableBody')}
          />
        )}
        {state === 'connecting' && (
          <StateMessage
            icon={<i className="spinner accent size-5" />}
            title={t('syncMobile.states.connectingTitle')}
            body={t('syncMobile.states.connectingBody')}
          />
        )}
        {state === 'claimed' && (
          <StateMessage
            icon={<i className="spinner accent size-5" />}
            title={t('syncMobile.states.claimedTitle')}
            body={t('syncMobile.states.claimedBody')}
          />
        )}
        {state === 'success' && (
          <StateMessage
            icon={<CircleCheck className="icon" />}
            tone="var(--color-online)"
            title={t('syncMobile.success.title', { device: pairedWith ?? '' })}
            body={t('syncMobile.success.body')}
          />
        )}
        {state === 'unreachable' && (
          <>
            <StateMessage
              icon={<CircleAlert className="icon" />}
              tone="var(--color-error)"
              title={t(`syncMobile.states.${FAILURE_TITLES[failure?.code ?? ''] ?? 'unreachableTitle'}`)}
              body={failure ? t(remoteErrorI18nKey(failure.code)) : t('syncMobile.states.unreachableBody')}
            />
            <Button variant="outline" size="md" disabled={starting} onClick={restart}>
              <RefreshCw className={`icon ${starting ? 'animate-spin' : ''}`} />
              {t('syncMobile.states.retry')}
            </Button>
          </>
        )}
        {state === 'expired' && (
          <>
            <StateMessage
              icon={<Clock className="icon" />}
              title={t('syncMobile.states.expiredTitle')}
              body={t('syncMobile.states.expiredBody')}
            />
            <Button variant="primary" size="md" onClick={restart}>
              {t('syncMobile.states.newCode')}
            </Button>
          </>
        )}
        {state === 'waiting' && pairing && <Pairing pairing={pairing} />}
      </div>
    </Dialog>
  );
}

interface StateMessageProps {
  icon: ReactNode;
  tone?: string;
  title: string;
  body: string;
}

function StateMessage({ icon, tone, title, body }: StateMessageProps) {
  return (
    <div className="empty pairing-state" role="status" style={{ '--tone': tone }}>
      {icon}
      <b>{title}</b>
      <p>{body}</p>
    </div>
  );
}

function Pairing({ pairing }: { pairing: RemotePairingView }) {
  const t = useText();
  const { qrSvg, code, fingerprint, codeRotatesAt } = pairing;
  const [before, after] = t('syncMobile.fingerprint', { fingerprint }).split(fingerprint);
  return (
    <>
      <ol className="pairing-steps">
        <li>{t('syncMobile.steps.install')}</li>
        <li>{t('syncMobile.steps.scan')}</li>
        <li>{t('syncMobile.steps.code')}</li>
      </ol>
      <div className="pairing">
        <img src={svgToDataUri(qrSvg)} width={152} height={152} alt={t('syncMobile.qrAlt')} />
        <div>
          <p className="mono ink">
            {before}
            <span className="whitespace-nowrap">{fingerprint}</span>
            {after}
          </p>
          <p className="field-hint">{t('syncMobile.fingerprintHint')}</p>
          <p className="pairing-code" aria-live="polite">
            {code.slice(0, 3)} {code.slice(3)}
          </p>
          <Countdown until={codeRotatesAt} />
        </div>
      </div>
    </>
  );
}

const TICK_MS = 250;

function Countdown({ until }: { until: number }) {
  const t = useText();
  const seconds = secondsUntil(until, useTicker(TICK_MS));
  const fill = Math.min(1, (seconds * 1000) / CODE_PERIOD_MS);
  return (
    <div>
      <div className="progress" style={{ '--value': `${fill * 100}%` }} aria-hidden>
        <i />
      </div>
      <p className="field-hint mt-1">{t('syncMobile.codeRotatesIn', { count: seconds })}</p>
    </div>
  );
}
