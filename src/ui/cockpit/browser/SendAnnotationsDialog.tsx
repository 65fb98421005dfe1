import {
  type BrowserAnnotateSendResult,
  type BrowserAnnotateTarget,
  MAX_BROWSER_ANNOTATE_NOTE,
} from '@halvek/shared/domain/browserAnnotation';
import { Rocket, X } from 'lucide-react';
import { type MouseEvent, type ReactNode, useId, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type BridgeError, Button, IconButton, parseBrowserError, useFocusTrap } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useDraft, usePaneDrafts } from '../../store/drafts.ts';
import { useText } from '../../texts.ts';
import { defaultTarget, liveMissionsOf } from './targets.ts';

interface SendAnnotationsDialogProps {
  paneId: string;
  workspaceId: string;
  paneMissionId: string | null;
  /** Of the comments. */
  count: number;
  onClose: () => void;
  onSent: (result: BrowserAnnotateSendResult, missionName: string | undefined) => void;
}

/** Sends the comments to a mission. It lies over this pane alone: other pages stay in view. */
export function SendAnnotationsDialog(props: SendAnnotationsDialogProps) {
  const { paneId, workspaceId, paneMissionId, count, onClose, onSent } = props;
  const t = useText();
  const panel = useRef<HTMLDivElement>(null);
  const noteId = useId();
  const groupId = useId();
  const live = useApp(useShallow((state) => liveMissionsOf(state.missions, workspaceId)));
  const [target, setTarget] = useState(() => defaultTarget(live, paneMissionId));
  const [note, setNote] = useDraft(`${paneId} note`, usePaneDrafts); // like the comments, it ends with the app
  const [isSending, setSending] = useState(false);
  const [error, setError] = useState<BridgeError | null>(null);

  const close = () => {
    if (!isSending) onClose();
  };
  useFocusTrap(panel, true, close);
  const onBackdrop = (event: MouseEvent) => {
    if (event.target === event.currentTarget && !note) close();
  };
  /** For a button that goes or is disabled by its own press: Escape and Tab have to work on. */
  const keepFocus = () => panel.current?.focus();

  /** An error speaks of the target that was tried. */
  const choose = (next: string) => {
    setTarget(next);
    setError(null);
  };

  const confirm = async () => {
    if (isSending) return;
    keepFocus();
    setSending(true);
    setError(null);
    const to: BrowserAnnotateTarget =
      target === 'new' ? { kind: 'newMission' } : { kind: 'mission', missionId: target };
    try {
      const result = await evu.browser.sendAnnotations(paneId, {
        target: to,
        ...(note.trim() && { note: note.trim() }),
      });
      setNote('');
      onSent(result, live.find(({ id }) => id === result.missionId)?.name);
    } catch (failure) {
      setError(parseBrowserError(failure));
      setSending(false);
    }
  };

  return (
    <div className="pane-dialog" onMouseDown={onBackdrop}>
      <div ref={panel} role="dialog" aria-modal aria-label={t('browser.sendTitle')} tabIndex={-1}>
        <header>
          <h2 className="cut">{t('browser.sendTitle')}</h2>
          <IconButton label={t('common.close')} disabled={isSending} onClick={close}>
            <X className="icon" />
          </IconButton>
        </header>
        <div className="pane-dialog-body">
          <p>{t('browser.sendIntro', { count })}</p>
          <div role="radiogroup" aria-label={t('browser.sendTarget')}>
            <h3 className="label">{t('browser.sendTarget')}</h3>
            {live.map(({ id, name, status }) => (
              <TargetRow
                key={id}
                group={groupId}
                title={name}
                hint={t(id === paneMissionId ? 'browser.thisPaneMission' : `browser.status.${status}`)}
                selected={target === id}
                disabled={isSending}
                onSelect={() => choose(id)}
              />
            ))}
            <TargetRow
              group={groupId}
              icon={<Rocket className="icon" />}
              title={t('browser.newMission')}
              hint={t('browser.newMissionHint')}
              selected={target === 'new'}
              disabled={isSending}
              onSelect={() => choose('new')}
            />
          </div>
          {live.length === 0 && <p className="dim">{t('browser.noLiveMissions')}</p>}
          <div className="field">
            <label className="field-label" htmlFor={noteId}>
              {t('browser.noteLabel')}
            </label>
            <textarea
              id={noteId}
              className="input"
              rows={3}
              maxLength={MAX_BROWSER_ANNOTATE_NOTE}
              placeholder={t('browser.notePlaceholder')}
              disabled={isSending}
              value={note}
              onChange={(event) => setNote(event.target.value)}
            />
          </div>
          {error && (
            <div className="field-error wrap" role="alert">
              {error.code === 'MAESTRO_UNAVAILABLE' && target !== 'new' ? (
                <>
                  {t('browser.errors.maestroUnavailable')}
                  <button
                    type="button"
                    className="accent"
                    onClick={() => {
                      keepFocus();
                      choose('new');
                    }}
                  >
                    {t('browser.errors.useNewMission')}
                  </button>
                </>
              ) : (
                error.message
              )}
            </div>
          )}
        </div>
        <footer>
          <Button variant="outline" disabled={isSending} onClick={close}>
            {t('common.close')}
          </Button>
          <Button variant="primary" disabled={isSending} onClick={() => void confirm()}>
            {isSending && <i className="spinner" />}
            {t(isSending ? 'browser.sending' : 'browser.sendConfirm')}
          </Button>
        </footer>
      </div>
    </div>
  );
}

interface TargetRowProps {
  group: string;
  selected: boolean;
  disabled: boolean;
  onSelect: () => void;
  title: string;
  hint: string;
  icon?: ReactNode;
}

function TargetRow({ group, selected, disabled, onSelect, title, hint, icon }: TargetRowProps) {
  return (
    <label className="target-row">
      <input type="radio" name={group} checked={selected} disabled={disabled} onChange={onSelect} />
      {icon}
      <span className="cut ink">{title}</span>
      <span className="cut grow dim">{hint}</span>
    </label>
  );
}
