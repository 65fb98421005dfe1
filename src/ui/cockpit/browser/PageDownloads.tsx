import type { PageDownload, PageDownloadAction } from '@halvek/shared/domain/pageDownload';
import { CircleAlert, CircleCheck, CircleX, Download, X } from 'lucide-react';
import { Button, IconButton } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

const ICONS = {
  running: Download,
  saved: CircleCheck,
  unopened: CircleAlert,
  canceled: CircleX,
  failed: CircleAlert,
  refused: CircleAlert,
};

interface PageDownloadsProps {
  /** The oldest first. */
  downloads: readonly PageDownload[];
  onAction: (id: string, action: PageDownloadAction) => void;
}

/** What the person downloads from a page: how far it is, and where it lies. The newest is on top. */
export function PageDownloads({ downloads, onAction }: PageDownloadsProps) {
  const t = useText();
  if (downloads.length === 0) return null;
  return (
    <ul className="page-downloads" aria-label={t('browser.download.title')}>
      {downloads.toReversed().map((download) => (
        <Row key={download.id} download={download} onAction={(action) => onAction(download.id, action)} />
      ))}
    </ul>
  );
}

function Row({ download, onAction }: { download: PageDownload; onAction: (action: PageDownloadAction) => void }) {
  const t = useText();
  const { state, received, total, folder, opens } = download;
  const name = download.name || t('browser.download.unnamed');
  const text = t(`browser.download.${state}`, { name, folder });
  const Icon = ICONS[state];
  const isRunning = state === 'running';
  const hasFile = state === 'saved' || state === 'unopened';
  const percent = total > 0 ? Math.floor((100 * received) / total) : undefined;
  return (
    <li className="browser-notice">
      <Icon className={`icon ${state === 'saved' ? 'online' : ''}`} />
      <span className="min-w-0 grow wrap-anywhere" role="status">
        {text}
      </span>
      {isRunning && (
        <>
          <span
            className={`progress ${percent === undefined ? 'is-unknown' : ''}`}
            role="progressbar"
            aria-label={text}
            aria-valuemin={0}
            aria-valuemax={100}
            aria-valuenow={percent}
            style={{ '--value': `${percent ?? 33}%` }}
          >
            <i />
          </span>
          <span className="num">{percent === undefined ? '…' : `${percent}%`}</span>
          <Button size="xs" onClick={() => onAction('cancel')}>
            {t('browser.download.cancel')}
          </Button>
        </>
      )}
      {hasFile && opens && (
        <Button size="xs" onClick={() => onAction('open')}>
          {t('browser.download.open')}
        </Button>
      )}
      {hasFile && (
        <Button size="xs" onClick={() => onAction('folder')}>
          {t('browser.download.folder')}
        </Button>
      )}
      {!isRunning && (
        <IconButton small label={t('common.close')} onClick={() => onAction('dismiss')}>
          <X className="icon icon-12" />
        </IconButton>
      )}
    </li>
  );
}
