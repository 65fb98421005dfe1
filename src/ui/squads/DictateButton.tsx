import { Mic, Square } from 'lucide-react';
import { Button } from '../kit/index.ts';
import { useText } from '../texts.ts';
import type { useVoiceDictation } from '../voice/index.ts';

/** Starts a dictation, ends the recording, or drops the text that is still awaited. */
export function DictateButton({ dictation }: { dictation: ReturnType<typeof useVoiceDictation> }) {
  const t = useText();
  const { state, start, stop, reset } = dictation;
  const title = t('voice.dictate');
  if (state === 'recording') {
    return (
      <Button size="xs" title={title} className="animate-pulse text-error" onClick={stop}>
        <Square className="icon icon-12 fill-current" />
        {t('voice.recording')}
      </Button>
    );
  }
  if (state === 'transcribing') {
    return (
      <Button size="xs" title={title} onClick={reset}>
        <i className="spinner" />
        {t('voice.transcribing')}
      </Button>
    );
  }
  return (
    <Button size="xs" title={title} onClick={start}>
      <Mic className="icon icon-12" />
      {title}
    </Button>
  );
}
