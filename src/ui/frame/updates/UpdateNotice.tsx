import type { UpdateStatus } from '@halvek/shared/domain/appUpdate';
import { Download, Minus, TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import { Button, IconButton } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { dismiss, isDismissed } from './dismissed.ts';
import { UpdateConfirmDialog } from './UpdateConfirmDialog.tsx';
import { UpdateProgress } from './UpdateProgress.tsx';
import {
  bannerTitle,
  clampPercent,
  downloadedBodyKey,
  errorMessageKey,
  isActiveView,
  needsAdminPrompt,
  shownVersion,
  type UpdateView,
  updateView,
} from './updateView.ts';
import {
  openDownloadPage,
  openReleaseNotes,
  type UpdateActions,
  useUpdateActions,
  useUpdateStatus,
} from './useUpdates.ts';

/** The line that tells of a new version. */
export function UpdateNotice() {
  const [status, setStatus] = useUpdateStatus();
  const actions = useUpdateActions(setStatus);
  // What was put away comes back when the view changes: each holds for one version in one view.
  const [minimized, setMinimized] = useState<string | null>(null);
  const [hidden, setHidden] = useState<string | null>(null);
  const [dismissed, setDismissed] = useState<string | null>(null); // this version, also when nothing can be stored

  const version = shownVersion(status);
  if (!status || version === undefined) return null;
  const view = updateView(status);
  const active = isActiveView(view);
  const required = status.state === 'required';
  if (status.state !== 'available' && !required && !active) return null;
  const key = `${version}:${view}`;
  if (!required && (hidden === key || (!active && (dismissed === version || isDismissed(version))))) return null;

  const putAway = () => {
    if (active) return setHidden(key);
    dismiss(version);
    setDismissed(version);
  };
  const { confirmOpen, liveWork, confirmInstall, cancelConfirm } = actions;
  return (
    <>
      {minimized === key ? (
        <MinimizedNotice status={status} version={version} view={view} onClick={() => setMinimized(null)} />
      ) : (
        <Banner
          status={status}
          version={version}
          view={view}
          actions={actions}
          onMinimize={() => setMinimized(key)}
          onDismiss={putAway}
          onLater={() => setHidden(key)}
        />
      )}
      {confirmOpen && (
        <UpdateConfirmDialog
          version={status.install?.downloadedVersion ?? version}
          liveWork={liveWork}
          onConfirm={confirmInstall}
          onCancel={cancelConfirm}
        />
      )}
    </>
  );
}

interface NoticeProps {
  status: UpdateStatus;
  version: string;
  view: UpdateView;
}

const tone = (status: UpdateStatus, view: UpdateView) =>
  status.state === 'required' || view === 'error' ? 'banner-error' : 'banner-accent';

function MinimizedNotice({ status, version, view, onClick }: NoticeProps & { onClick: () => void }) {
  const t = useText();
  return (
    <button type="button" className={`banner update-minimized ${tone(status, view)}`} onClick={onClick}>
      {view === 'downloading'
        ? t('update.downloading.minimized', { percent: clampPercent(status.install?.progress?.percent) })
        : t('update.required.minimized', { version })}
    </button>
  );
}

interface BannerProps extends NoticeProps {
  actions: UpdateActions;
  onMinimize: () => void;
  onDismiss: () => void;
  onLater: () => void;
}

function Banner({ status, version, view, actions, onMinimize, onDismiss, onLater }: BannerProps) {
  const t = useText();
  const { install } = status;
  const required = status.state === 'required';
  const isAlert = required || view === 'error';
  const hints = [
    view === 'downloaded' && t(downloadedBodyKey(install)),
    view === 'error' && t(errorMessageKey(install?.errorCode)),
    view !== 'downloaded' && view !== 'error' && view !== 'installing' && required && t('update.required.body'),
    (view === 'ready' || view === 'downloaded') && needsAdminPrompt(install) && t('update.adminPrompt'),
  ].filter((hint) => hint !== false);
  return (
    <div
      className={`banner update ${tone(status, view)}`}
      role={isAlert ? 'alert' : 'status'}
      aria-live={isAlert ? 'assertive' : 'polite'}
    >
      {view === 'installing' ? (
        <i className="spinner" />
      ) : view === 'error' ? (
        <TriangleAlert className="icon" />
      ) : (
        <Download className="icon" />
      )}
      <p className="grow">
        <b>{bannerTitle(view, required, version, install?.downloadedVersion, t)}</b>
        {hints.map((hint) => (
          <span key={hint}> {hint}</span>
        ))}
      </p>
      {view === 'downloading' && install && <UpdateProgress install={install} />}
      <Controls view={view} required={required} actions={actions} onLater={onLater} />
      {view !== 'installing' &&
        (required || view === 'downloading' ? (
          <IconButton label={t('update.minimize')} onClick={onMinimize}>
            <Minus className="icon" />
          </IconButton>
        ) : (
          <IconButton label={t('update.dismiss')} onClick={onDismiss}>
            <X className="icon" />
          </IconButton>
        ))}
    </div>
  );
}

interface ControlsProps {
  view: UpdateView;
  required: boolean;
  actions: UpdateActions;
  onLater: () => void;
}

function Controls({ view, required, actions, onLater }: ControlsProps) {
  const t = useText();
  const { busy, startDownload, requestInstall } = actions;
  const notes = (
    <Button size="xs" onClick={openReleaseNotes}>
      {t('update.notes')}
    </Button>
  );
  switch (view) {
    case 'fallback':
      return (
        <>
          <Button size="xs" variant={required ? 'danger' : 'outline'} onClick={openDownloadPage}>
            {t('update.download')}
          </Button>
          {notes}
        </>
      );
    case 'ready':
      return (
        <>
          <Button size="xs" variant="primary" disabled={busy} onClick={startDownload}>
            {t('update.installNow')}
          </Button>
          {notes}
        </>
      );
    case 'downloaded':
      return (
        <>
          <Button size="xs" variant="primary" disabled={busy} onClick={requestInstall}>
            {t('update.restart')}
          </Button>
          {!required && (
            <Button size="xs" onClick={onLater}>
              {t('update.later')}
            </Button>
          )}
          {notes}
        </>
      );
    case 'error':
      return (
        <>
          <Button size="xs" variant="primary" disabled={busy} onClick={startDownload}>
            {t('update.retry')}
          </Button>
          <Button size="xs" variant="outline" onClick={openDownloadPage}>
            {t('update.downloadFromSite')}
          </Button>
        </>
      );
    default:
      return null;
  }
}
