import type { RemoteDevice, RemoteStatus } from '@halvek/shared/ipc/remote';
import { Smartphone, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Badge, Button, parseBrowserError, Problem, Row, Section, Switch } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { causeOf, CONNECTION_ACCENT, remoteErrorI18nKey, useRemote } from './remote.ts';

/** The section of the settings about paired phones. */
export function RemoteSettingsSection() {
  const t = useText();
  const status = useRemote((state) => state.status);
  const unavailable = useRemote((state) => state.unavailable);
  if (status) return <Link status={status} />;
  return (
    <Section title={t('syncMobile.settings.title')}>
      <p className="dim">{unavailable ? t('syncMobile.errors.unavailable') : t('common.loading')}</p>
    </Section>
  );
}

function Link({ status }: { status: RemoteStatus }) {
  const t = useText();
  const { connection, allowPaneControl } = status;
  const cause = causeOf(status);
  const devices = useRemote((state) => state.devices);
  const [switching, setSwitching] = useState(false);
  const [askedFor, setAskedFor] = useState<string | null>(null); // the phone whose revocation waits for a yes
  const [revoking, setRevoking] = useState<string | null>(null);
  const [failure, setFailure] = useState<string | null>(null);

  /** What a request changes comes back as a push. */
  const run = async (request: Promise<void>): Promise<boolean> => {
    setFailure(null);
    try {
      await request;
      return true;
    } catch (error) {
      setFailure(parseBrowserError(error).code);
      return false;
    }
  };
  const allow = async (value: boolean) => {
    setSwitching(true);
    await run(evu.remote.setAllowPaneControl(value));
    setSwitching(false);
  };
  const revoke = async (id: string) => {
    setRevoking(id);
    if (await run(evu.remote.revokeDevice(id))) setAskedFor((asked) => (asked === id ? null : asked));
    setRevoking(null);
  };

  const format = new Intl.DateTimeFormat(t.locale, { dateStyle: 'medium', timeStyle: 'short' });
  const when = (at: number) => format.format(at);
  const allowLabel = t('syncMobile.settings.allowPaneControl');
  return (
    <Section title={t('syncMobile.settings.title')} hint={t('syncMobile.settings.hint')}>
      <Row label={t('syncMobile.settings.status')} hint={cause && t(remoteErrorI18nKey(cause))}>
        <Badge accent={CONNECTION_ACCENT[connection]}>{t(`syncMobile.connection.${connection}`)}</Badge>
      </Row>
      <div className="toggle-row">
        <Switch checked={allowPaneControl} onChange={allow} label={allowLabel} disabled={switching} />
        <span>{allowLabel}</span>
      </div>
      <Button variant="outline" className="justify-self-start" onClick={useRemote.getState().openSync}>
        <Smartphone className="icon" />
        {t('syncMobile.settings.syncButton')}
      </Button>
      <div>
        <h3 className="label mb-1">{t('syncMobile.settings.devices')}</h3>
        {devices.length === 0 && <p className="dim">{t('syncMobile.settings.noDevices')}</p>}
        {devices.map((device) => (
          <DeviceRow
            key={device.mobileDeviceId}
            device={device}
            when={when}
            confirming={askedFor === device.mobileDeviceId}
            busy={revoking === device.mobileDeviceId}
            onAskRevoke={() => setAskedFor(device.mobileDeviceId)}
            onCancelRevoke={() => setAskedFor(null)}
            onConfirmRevoke={() => revoke(device.mobileDeviceId)}
          />
        ))}
      </div>
      <Problem>{failure && t(remoteErrorI18nKey(failure))}</Problem>
    </Section>
  );
}

interface DeviceRowProps {
  device: RemoteDevice;
  when: (at: number) => string;
  confirming: boolean;
  busy: boolean;
  onAskRevoke: () => void;
  onCancelRevoke: () => void;
  onConfirmRevoke: () => void;
}

function DeviceRow({ device, when, confirming, busy, ...on }: DeviceRowProps) {
  const t = useText();
  const { deviceName, platform, pairedAt, lastSeenAt, online } = device;
  const seen = lastSeenAt === null ? t('syncMobile.device.neverSeen') : when(lastSeenAt);
  return (
    <div className="phone">
      <i
        className="dot"
        role="img"
        style={{ '--tone': online ? 'var(--color-online)' : 'var(--color-faint)' }}
        title={online ? t('syncMobile.device.online') : t('syncMobile.device.offline')}
        aria-label={online ? t('syncMobile.device.online') : t('syncMobile.device.offline')}
      />
      <div className="min-w-0">
        <p className="cut ink">{deviceName}</p>
        <p className="dim">
          {platform} · {t('syncMobile.device.pairedAt', { date: when(pairedAt) })}
        </p>
        <p className="dim">{t('syncMobile.device.lastSeen', { date: seen })}</p>
      </div>
      {!confirming && (
        <Button variant="danger" size="xs" disabled={busy} onClick={on.onAskRevoke}>
          <Trash2 className="icon icon-12" />
          {t('syncMobile.device.revoke')}
        </Button>
      )}
      {confirming && (
        <div className="phone-confirm">
          <p className="grow">{t('syncMobile.device.revokeConfirmTitle', { device: deviceName })}</p>
          <Button variant="danger" size="xs" disabled={busy} onClick={on.onConfirmRevoke}>
            {t('syncMobile.device.revokeConfirmYes')}
          </Button>
          <Button size="xs" disabled={busy} autoFocus onClick={on.onCancelRevoke}>
            {t('syncMobile.device.cancel')}
          </Button>
        </div>
      )}
    </div>
  );
}
