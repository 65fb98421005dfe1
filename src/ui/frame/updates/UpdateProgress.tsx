import type { UpdateInstall } from '@halvek/shared/domain/appUpdate';
import { useText } from '../../texts.ts';
import { clampPercent, formatBytes } from './updateView.ts';

interface UpdateProgressProps {
  install: UpdateInstall;
  className?: string;
  'data-testid'?: string;
}

/** How far the download is. */
export function UpdateProgress({ install: { progress }, className = '', ...props }: UpdateProgressProps) {
  const t = useText();
  const percent = progress && clampPercent(progress.percent);
  const size = (bytes: number) => formatBytes(bytes, t.locale);
  return (
    <div {...props} className={`update-progress ${className}`}>
      <div
        className={`progress ${progress ? '' : 'is-unknown'}`}
        role="progressbar"
        aria-label={t('update.downloading.label')}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        style={{ '--value': `${percent ?? 33}%` }}
      >
        <i />
      </div>
      <span className="num">{progress ? `${percent}%` : '…'}</span>
      {progress && progress.total > 0 && (
        <span className="update-detail dim">
          {t('update.downloading.detail', {
            transferred: size(progress.transferred),
            total: size(progress.total),
            speed: size(progress.bytesPerSecond),
          })}
        </span>
      )}
    </div>
  );
}
