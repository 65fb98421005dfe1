import { Mic, RotateCw, Square, X } from 'lucide-react';
import { Button, IconButton } from '../kit/index.ts';
import { useText } from '../texts.ts';
import type { useVoiceDictation } from './useVoiceDictation.ts';

interface DictationButtonProps {
  dictation: ReturnType<typeof useVoiceDictation>;
  /** Shows in words, too, what the dictation does. */
  withText?: boolean;
  small?: boolean;
  disabled?: boolean;
  /** Instead of "Dictate". */
  label?: string;
  className?: string;
}

/** Starts a dictation, ends its recording, or drops the text that is still awaited. What was not understood is sent again. */
export function DictationButton({ dictation, withText, small, label, className, ...props }: DictationButtonProps) {
  const t = useText();
  const { state, isKept, start, stop, reset, retry } = dictation;
  const { icon, text, press } =
    state === 'recording'
      ? {
          icon: <Square className="icon animate-pulse fill-current text-error" />,
          text: t('voice.recording'),
          press: stop,
        }
      : state === 'transcribing'
        ? { icon: <i className="spinner" />, text: t('voice.transcribing'), press: reset }
        : isKept
          ? { icon: <RotateCw className="icon" />, text: t('voice.retry'), press: retry }
          : { icon: <Mic className="icon" />, text: t('voice.dictate'), press: start };
  const discard = isKept && (
    <IconButton small={small ?? false} label={t('voice.discard')} onClick={reset}>
      <X className="icon" />
    </IconButton>
  );
  if (withText) {
    const look = state === 'recording' ? 'animate-pulse text-error' : '';
    return (
      <>
        <Button
          size="xs"
          title={isKept ? text : t('voice.dictate')}
          className={look}
          onClick={() => press()}
          {...props}
        >
          {icon}
          {text}
        </Button>
        {discard}
      </>
    );
  }
  return (
    <>
      <IconButton
        small={small ?? false}
        label={label ?? (isKept ? text : t('voice.dictate'))}
        className={className ?? ''}
        onClick={() => press()}
        {...props}
      >
        {icon}
      </IconButton>
      {discard}
    </>
  );
}
