import { Mic, Square } from 'lucide-react';
import { Button, IconButton } from '../kit/index.ts';
import { useText } from '../texts.ts';
import type { useVoiceDictation } from './useVoiceDictation.ts';

export interface DictationButtonProps {
  dictation: ReturnType<typeof useVoiceDictation>;
  /** Shows in words, too, what the dictation does. */
  withText?: boolean;
  small?: boolean;
  disabled?: boolean;
  /** Instead of "Dictate". */
  label?: string;
  className?: string;
}

/** Starts a dictation, ends its recording, or drops the text that is still awaited. */
export function DictationButton({ dictation, withText, small, label, className, ...props }: DictationButtonProps) {
  const t = useText();
  const { state, start, stop, reset } = dictation;
  const { icon, text, press } =
    state === 'recording'
      ? {
          icon: <Square className="icon animate-pulse fill-current text-error" />,
          text: t('voice.recording'),
          press: stop,
        }
      : state === 'transcribing'
        ? { icon: <i className="spinner" />, text: t('voice.transcribing'), press: reset }
        : { icon: <Mic className="icon" />, text: t('voice.dictate'), press: start };
  if (withText) {
    const look = state === 'recording' ? 'animate-pulse text-error' : '';
    return (
      <Button size="xs" title={t('voice.dictate')} className={look} onClick={() => press()} {...props}>
        {icon}
        {text}
      </Button>
    );
  }
  return (
    <IconButton
      small={small ?? false}
      label={label ?? t('voice.dictate')}
      className={className ?? ''}
      onClick={() => press()}
      {...props}
    >
      {icon}
    </IconButton>
  );
}
