import { type MouseEvent, type ReactNode, useState } from 'react';
import { Button, type ButtonProps } from './Button.tsx';
import { IconButton, type IconButtonProps } from './IconButton.tsx';
import { Refusal } from './Refusal.tsx';
import { useAction } from './useAction.ts';

type RequestButtonProps = {
  /** Gives nothing for a press that asks for nothing yet, such as the first of two. */
  request: (event: MouseEvent<HTMLButtonElement>) => Promise<unknown> | undefined;
  /** Gives way to a spinner meanwhile. */
  icon?: ReactNode;
} & (Omit<ButtonProps, 'onClick'> | Omit<IconButtonProps, 'onClick' | 'children'>);

/**
 * Asks for something, once at a time, and shows that it works. When that is refused, the reason stands below it. With a
 * `label` in place of words, it is only its icon.
 */
export function RequestButton({ request, icon, ...button }: RequestButtonProps) {
  const { busy, error, run, clearError } = useAction();
  const [place, setPlace] = useState<DOMRect | null>(null);
  const press = (event: MouseEvent<HTMLButtonElement>) => {
    if (busy) return;
    const answer = request(event);
    if (!answer) return;
    setPlace(event.currentTarget.getBoundingClientRect());
    void run(() => answer);
  };
  const pressed = { 'aria-busy': busy, onClick: press };
  const sign = icon && busy ? <i className="spinner" /> : icon;
  return (
    <>
      {'label' in button ? (
        <IconButton {...button} {...pressed}>
          {sign}
        </IconButton>
      ) : (
        <Button {...button} {...pressed}>
          {sign}
          {button.children}
        </Button>
      )}
      {error !== null && place && (
        <Refusal below={place} onDismiss={clearError}>
          {error}
        </Refusal>
      )}
    </>
  );
}
