import { useText } from '../texts.ts';
import { Button, type ButtonProps } from './Button.tsx';
import { useTwoClicks } from './useTwoClicks.ts';

interface DiscardButtonProps extends Pick<ButtonProps, 'size' | 'disabled' | 'className'> {
  onDiscard: () => void;
}

/** Stands in a form while something in it is not saved: all other ways out of it keep that. */
export function DiscardButton({ onDiscard, ...props }: DiscardButtonProps) {
  const t = useText();
  const { armed, press, disarm } = useTwoClicks(onDiscard);
  return (
    <Button {...props} variant={armed ? 'danger' : 'ghost'} onClick={press} onBlur={disarm}>
      {t(armed ? 'common.discardConfirm' : 'common.discard')}
    </Button>
  );
}
