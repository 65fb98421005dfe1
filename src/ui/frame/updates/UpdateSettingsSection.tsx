import type { UpdateStatus } from '@halvek/shared/domain/appUpdate';
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { Button, Row, Section } from '../../kit/index.ts';
import { type Lookup, useText } from '../../texts.ts';
import { UpdateConfirmDialog } from './UpdateConfirmDialog.tsx';
import { UpdateProgress } from './UpdateProgress.tsx';
import {
  bannerTitle,
  downloadedBodyKey,
  errorMessageKey,
  isActiveView,
  needsAdminPrompt,
  shownVersion,
  unsupportedKey,
  updateView,
} from './updateView.ts';
import { openDownloadPage, useUpdateActions, useUpdateStatus } from './useUpdates.ts';

/** The section of the settings about new versions. */
export function UpdateSettingsSection() {
  const t = useText();
  const [status, setStatus] = useUpdateStatus();
  const actions = useUpdateActions(setStatus);
  const [checking, setChecking] = useState(false);
  const [failed, setFailed] = useState(false);
  const check = async () => {
    setChecking(true);
    setFailed(false);
    try {
      setStatus(await evu.update.check());
    } catch {
      setFailed(true);
    }
    setChecking(false);
  };

  const view = updateView(status);
  const pending = status?.state === 'available' || status?.state === 'required';
  const install = status?.install;
  const detail = detailOf(status, t);
  const { busy, confirmOpen, liveWork, startDownload, requestInstall, confirmInstall, cancelConfirm } = actions;
  const canAsk = !status?.notConfigured;
  const checkedAt =
    status &&
    canAsk &&
    new Date(status.checkedAt).toLocaleString(t.locale, { dateStyle: 'medium', timeStyle: 'short' });
  return (
    <Section title={t('update.settings.title')} hint={canAsk && t('update.settings.hint')}>
      <Row label={t('update.settings.currentVersion')}>
        <span className="num ink">{status?.currentVersion ?? '—'}</span>
      </Row>
      <Row label={t('update.settings.lastCheck')}>{checkedAt || t('update.settings.never')}</Row>
      <Row label={t('update.settings.status')}>
        <div className="grid gap-1" role="status">
          <p className="ink">{statusLine(status, failed, t)}</p>
          {detail && <p className="field-hint">{detail}</p>}
          {(view === 'ready' || view === 'downloaded') && needsAdminPrompt(install) && (
            <p className="field-hint">{t('update.adminPrompt')}</p>
          )}
          {view === 'downloading' && install && <UpdateProgress install={install} />}
        </div>
      </Row>
      <div className="row wrap">
        <Button
          variant="outline"
          disabled={!canAsk || checking || view === 'downloading' || view === 'installing'}
          onClick={check}
        >
          <RefreshCw className={`icon ${checking ? 'animate-spin' : ''}`} />
          {checking ? t('update.settings.checking') : t('update.settings.check')}
        </Button>
        {pending && view === 'ready' && (
          <Button variant="primary" disabled={busy} onClick={startDownload}>
            {t('update.installNow')}
          </Button>
        )}
        {view === 'downloaded' && (
          <Button variant="primary" disabled={busy} onClick={requestInstall}>
            {t('update.restart')}
          </Button>
        )}
        {view === 'error' && (
          <Button variant="primary" disabled={busy} onClick={startDownload}>
            {t('update.retry')}
          </Button>
        )}
        {pending && (view === 'fallback' || view === 'error') && (
          <Button variant="outline" onClick={openDownloadPage}>
            {view === 'error' ? t('update.downloadFromSite') : t('update.download')}
          </Button>
        )}
      </div>
      {confirmOpen && (
        <UpdateConfirmDialog
          version={install?.downloadedVersion ?? shownVersion(status) ?? ''}
          liveWork={liveWork}
          onConfirm={confirmInstall}
          onCancel={cancelConfirm}
        />
      )}
    </Section>
  );
}

const statusLine = (status: UpdateStatus | null, failed: boolean, t: Lookup): string => {
  if (status?.notConfigured) return t('update.settings.notConfigured');
  if (failed || status?.state === 'unknown') return t('update.settings.unknown');
  if (!status) return t('update.settings.checking');
  const view = updateView(status);
  if (!isActiveView(view) && status.state === 'up-to-date') return t('update.settings.upToDate');
  const required = status.state === 'required';
  return bannerTitle(view, required, shownVersion(status) ?? '', status.install?.downloadedVersion, t);
};

const detailOf = (status: UpdateStatus | null, t: Lookup): string | null => {
  const install = status?.install;
  const view = updateView(status);
  if (view === 'error') return t(errorMessageKey(install?.errorCode));
  if (view === 'downloaded') return t(downloadedBodyKey(install));
  const pending = status?.state === 'available' || status?.state === 'required';
  return view === 'fallback' && pending && install ? t(unsupportedKey(install.reason)) : null;
};
