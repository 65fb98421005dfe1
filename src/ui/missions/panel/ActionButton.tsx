import { type MouseEvent, useState } from 'react';
import { Button, type ButtonProps } from '../../kit/index.ts';

export interface ActionButtonProps extends Omit<ButtonProps, 'onClick'> {
  act: () => Promise<unknown>;
  /** For a button that changes into its opposite: the second click of a double click would undo the first. */
  ignoreDoubleClick?: boolean;
}

/** A request about a mission. What it changes arrives as a push; a refused one changes nothing, and can be repeated. */
export function ActionButton({ act, ignoreDoubleClick = false, ...button }: ActionButtonProps) {
  const [pending, setPending] = useState(false);
  const press = async (event: MouseEvent) => {
    if (pending || (ignoreDoubleClick && event.detail > 1)) return;
    setPending(true);
    await act().catch(() => {});
    setPending(false);
  };
  return <Button {...button} aria-busy={pending} onClick={press} />;
}
