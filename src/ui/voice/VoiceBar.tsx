import type { Pane } from '@halvek/shared/domain/pane';
import { X } from 'lucide-react';
import { useState } from 'react';
import { Button, Choice, IconButton, ipcMessage } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { focusedPane } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { AudioLevelBars } from './AudioLevelBars.tsx';
import { DictationButton } from './DictationButton.tsx';
import { useVoiceDictation } from './useVoiceDictation.ts';

/** Dictation to the focused pane or the maestro. A recording ends with the bar. */
export function VoiceBar() {
  return useApp((state) => state.voiceOpen) ? <OpenBar /> : null;
}

/** That of the focused pane's mission, or of the one in focus; never one of a project that is not on the screen. */
export const maestroNear = (focused: Pane | undefined) => {
  const { panes, activeWorkspaceId, activeMissionId } = useApp.getState();
  const maestros = panes.filter(({ engine, workspaceId }) => engine === 'maestro' && workspaceId === activeWorkspaceId);
  const of = (mission: string | null | undefined) => mission && maestros.find(({ missionId }) => missionId === mission);
  return of(focused?.missionId) || of(activeMissionId) || maestros[0];
};

function OpenBar() {
  const t = useText();
  const focused = useApp(focusedPane);
  const [target, setTarget] = useState<'pane' | 'maestro'>('pane');
  const [isSending, setSending] = useState(false);
  const dictation = useVoiceDictation();
  const { state, transcript, error, analyser, start, reset, retry, setError } = dictation;

  const send = async () => {
    const pane = target === 'maestro' ? maestroNear(focused) : focused;
    if (!pane) return setError(t(target === 'maestro' ? 'voice.noMaestro' : 'voice.noTarget'));
    setSending(true);
    await evu.pane.send(pane.id, transcript, []).then(
      ({ accepted }) => (accepted ? reset() : setError(t('pane.sendFailed'))),
      (failure: unknown) => setError(ipcMessage(failure)),
    );
    setSending(false);
  };

  return (
    <div className="flex min-h-12 flex-none items-center gap-3 border-t border-line bg-base px-3" data-tour="voice-bar">
      <DictationButton dictation={dictation} label={t('voice.idle')} />
      {state === 'recording' && <AudioLevelBars analyser={analyser} />}
      <div className="min-w-0 flex-1" role="status">
        {state === 'idle' ? (
          // For the pointer only: to all others, the button beside it says the same.
          <button type="button" className="text-11 text-dim" tabIndex={-1} aria-hidden onClick={start}>
            {t('voice.idle')}
          </button>
        ) : (
          <div className="text-11 text-dim">{t(`voice.${state}`)}</div>
        )}
        <div className={`text-12 ${error ? 'text-error' : 'truncate'}`} title={transcript}>
          {error || transcript}
        </div>
      </div>
      <span className="text-11 text-dim">{t('voice.target')}</span>
      <Choice
        label={t('voice.target')}
        value={target}
        onChange={setTarget}
        options={[
          { value: 'pane', label: focused?.label ?? t('voice.noTarget') },
          { value: 'maestro', label: t('voice.maestro') },
        ]}
      />
      {state === 'ready' && (
        <Button variant="primary" disabled={isSending || !transcript.trim()} onClick={send}>
          {t('voice.send')}
        </Button>
      )}
      {state === 'error' && <Button onClick={retry}>{t('voice.retry')}</Button>}
      <IconButton label={t('common.close')} onClick={() => useApp.getState().setVoiceOpen(false)}>
        <X className="icon" />
      </IconButton>
    </div>
  );
}
