import type { MouseEvent } from 'react';
import type { useForm } from '../store/drafts.ts';
import { useText } from '../texts.ts';
import { Button, type ButtonProps } from './Button.tsx';
import { useTwoClicks } from './useTwoClicks.ts';

export type FormDraft = Pick<ReturnType<typeof useForm>, 'isChanged' | 'isLong' | 'forget'>;

interface CancelButtonProps extends Pick<ButtonProps, 'size' | 'disabled'> {
  form: FormDraft;
  onCancel?: () => void;
}

/** Drops all that was changed in a form: what took long to write, with a second click. All other ways out of it keep that. */
export function CancelButton({ form, onCancel, ...props }: CancelButtonProps) {
  const t = useText();
  const cancel = () => {
    form.forget();
    onCancel?.();
  };
  const { armed, press, disarm } = useTwoClicks(cancel);
  const click = (event: MouseEvent) => (form.isLong() ? press(event) : cancel());
  return (
    <Button {...props} variant={armed ? 'danger' : 'ghost'} onClick={click} onBlur={disarm}>
      {t(armed ? 'common.discardConfirm' : 'common.cancel')}
    </Button>
  );
}
