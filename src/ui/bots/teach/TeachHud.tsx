import { BOT_TEACH_MAX_RECORDING_MS, type TeachRecording } from '@halvek/shared/domain/teach/recording';
import { BOT_TEACH_MAX_STEPS } from '@halvek/shared/domain/teach/skill';
import { Square, X } from 'lucide-react';
import { useState } from 'react';
import { Badge, Button, ConfirmDialog, takeLostFocus, useAction, useTicker } from '../../kit/index.ts';
import { useFollowBottom } from '../chat/useFollowBottom.ts';
import { useText } from '../texts.ts';
import { FormPage } from './FormPage.tsx';
import { StepRow } from './StepRow.tsx';
import { explained } from './teachCalls.ts';
import { RecordingDot } from './TeachEntryButton.tsx';

const WARN_FROM_MS = 5 * 60_000;

const formatElapsed = (ms: number): string => {
  const seconds = Math.floor(Math.max(0, ms) / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
};

interface TeachHudProps {
  recording: TeachRecording;
  onChange: (recording: TeachRecording | null) => void;
}

/** What has been captured so far, while the person works in the other window. */
export function TeachHud({ recording: { id, description, startedAt, steps, truncated }, onChange }: TeachHudProps) {
  const t = useText();
  const { busy, error, run } = useAction();
  const [confirmCancel, setConfirmCancel] = useState(false);
  const elapsed = useTicker(1000) - startedAt;
  const remaining = BOT_TEACH_MAX_RECORDING_MS - elapsed;
  const count = steps.length;
  const { scroller, column, onScroll } = useFollowBottom(undefined);

  const buttons = (
    <>
      <Button onClick={() => setConfirmCancel(true)}>
        <X className="icon" />
        {t('bots.teach.hud.cancel')}
      </Button>
      <Button variant="primary" onClick={() => void run(() => explained(evu.bots.teachStop(id)).then(onChange))}>
        {busy ? <i className="spinner" /> : <Square className="icon icon-12 fill-current" />}
        {t('bots.teach.hud.stop')}
      </Button>
    </>
  );
  return (
    <FormPage label={t('bots.teach.hud.title')} busy={busy} problem={error} buttons={buttons}>
      <header className="row mt-2">
        <RecordingDot />
        <h1 ref={takeLostFocus} tabIndex={-1} className="outline-none">
          {t('bots.teach.hud.title')}
        </h1>
        <span className="num dim grow text-13">{formatElapsed(elapsed)}</span>
        <span role="status">
          <Badge>{t('bots.teach.hud.steps', { count })}</Badge>
        </span>
      </header>
      <div className="card gap-1">
        <span className="label">{t('bots.teach.hud.taskLabel')}</span>
        <p className="ink text-13 wrap-anywhere">{description}</p>
        <p className="dim">{t('bots.teach.hud.windowHint')}</p>
      </div>
      <section className="grid grid-cols-[minmax(0,1fr)] gap-2">
        <h2 className="row label justify-between">
          {t('bots.teach.hud.captured')}
          <span className="count">
            {count}/{BOT_TEACH_MAX_STEPS}
          </span>
        </h2>
        {count === 0 && <p className="dim">{t('bots.teach.hud.empty')}</p>}
        <div ref={scroller} className="max-h-[calc(100vh-420px)] min-h-24 overflow-auto" onScroll={onScroll}>
          <div ref={column}>
            <ol>
              {steps.map((step, index) => (
                <StepRow key={step.id} step={step} n={index + 1} />
              ))}
            </ol>
          </div>
        </div>
        <p className="warn" role="status">
          {truncated && t('bots.teach.hud.truncated', { max: BOT_TEACH_MAX_STEPS })}
        </p>
        {remaining < WARN_FROM_MS && (
          <p className="warn tabular-nums">{t('bots.teach.hud.timeout', { time: formatElapsed(remaining) })}</p>
        )}
      </section>
      {confirmCancel && (
        <ConfirmDialog
          title={t('bots.teach.hud.cancelTitle')}
          confirm={t('bots.teach.hud.cancelConfirm')}
          cancel={t('bots.teach.hud.cancelKeep')}
          onConfirm={() => explained(evu.bots.teachCancel(id)).then(() => onChange(null))}
          onClose={() => setConfirmCancel(false)}
        >
          {t('bots.teach.hud.cancelBody', { count })}
        </ConfirmDialog>
      )}
    </FormPage>
  );
}
