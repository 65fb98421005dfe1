import { useId, useRef } from 'react';
import { Button, Overlay, useDismiss } from '../../kit/index.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useText } from '../../texts.ts';
import type { LiveWork } from './liveWork.ts';

interface UpdateConfirmDialogProps {
  version: string;
  liveWork: LiveWork;
  onConfirm: () => void;
  onCancel: () => void;
}

/** Asks before a restart that interrupts work. */
export function UpdateConfirmDialog({ version, liveWork, onConfirm, onCancel }: UpdateConfirmDialogProps) {
  const t = useText();
  const id = useId();
  const panel = useRef<HTMLDivElement>(null);
  useSuspendNativeViews(true);
  useDismiss(panel, true, onCancel);
  const { panes, missions } = liveWork;
  return (
    <Overlay>
      <div className="backdrop">
        <div
          ref={panel}
          className="dialog"
          role="alertdialog"
          aria-modal
          aria-labelledby={`${id}-title`}
          aria-describedby={`${id}-body`}
        >
          <header className="dialog-head">
            <h2 id={`${id}-title`}>{t('update.confirm.title')}</h2>
          </header>
          <div id={`${id}-body`} className="dialog-body">
            <p>{t('update.confirm.body', { version })}</p>
            <ul className="list-disc pl-5 text-ink">
              {panes > 0 && <li>{t('update.confirm.panes', { count: panes })}</li>}
              {missions > 0 && <li>{t('update.confirm.missions', { count: missions })}</li>}
            </ul>
          </div>
          <footer className="dialog-foot">
            <Button autoFocus onClick={onCancel}>
              {t('update.confirm.cancel')}
            </Button>
            <Button variant="primary" onClick={onConfirm}>
              {t('update.confirm.install')}
            </Button>
          </footer>
        </div>
      </div>
    </Overlay>
  );
}
