import { useText } from '../texts.ts';
import { Button, type ButtonProps } from './Button.tsx';
import { useTwoClicks } from './useTwoClicks.ts';

interface DiscardButtonProps extends Pick<ButtonProps, 'size' | 'disabled' | 'className'> {
  /** The form is of something that is saved. Left there for days, the changes would pass for saved, too. */
  changesSaved?: boolean;
  onDiscard: () => void;
}

/** Stands in a form while something in it is not saved: all other ways out of it keep that. */
export function DiscardButton({ changesSaved = false, onDiscard, className = '', ...props }: DiscardButtonProps) {
  const t = useText();
  const { armed, press, disarm } = useTwoClicks(onDiscard);
  return (
    <span className={`row ${className}`}>
      {changesSaved && <span className="dim text-11">{t('common.changed')}</span>}
      <Button {...props} variant={armed ? 'danger' : 'ghost'} onClick={press} onBlur={disarm}>
        {t(armed ? 'common.discardConfirm' : 'common.discard')}
      </Button>
    </span>
  );
}
