import { type ComponentProps, type RefObject, useEffect, useRef } from 'react';
import { useReturnFocus } from './focus.ts';
import { Overlay } from './Overlay.tsx';
import { useFocusTrap } from './useFocusTrap.ts';

interface ModalProps extends ComponentProps<'div'> {
  ref?: RefObject<HTMLDivElement | null>;
  label: string;
  /** Nothing happens for a dialog that stands for a decision: only its buttons end it. */
  onEscape?: () => void;
  onPressOutside?: () => void;
  /** It opens by itself, perhaps while someone types: no button gets the focus, as Enter would then press it. */
  unasked?: boolean;
}

/** The panel of a dialog, above everything else, with the focus kept inside. `Dialog` adds the usual head and foot. */
export function Modal({ ref, label, onEscape, onPressOutside, unasked = false, className = '', ...props }: ModalProps) {
  const own = useRef<HTMLDivElement>(null);
  const panel = ref ?? own;
  useReturnFocus();
  useEffect(() => {
    if (unasked) panel.current?.focus();
  }, [panel, unasked]);
  useFocusTrap(panel, true, () => onEscape?.());
  return (
    <Overlay>
      <div className="backdrop" onMouseDown={(event) => event.target === event.currentTarget && onPressOutside?.()}>
        <div
          {...props}
          ref={panel}
          className={`dialog ${unasked ? 'outline-none' : ''} ${className}`}
          role="dialog"
          aria-modal
          aria-label={label}
          tabIndex={-1} // so that a press on its text keeps the focus inside, and Escape goes on working
        />
      </div>
    </Overlay>
  );
}
