import { CircleAlert } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { Overlay } from './Overlay.tsx';
import { useDismiss } from './useDismiss.ts';

interface RefusalProps {
  /** Where the control is that was pressed in vain. */
  below: DOMRect;
  onDismiss: () => void;
  children: ReactNode;
}

/** Why a press has done nothing. The next press or Escape takes it away. */
export function Refusal({ below, onDismiss, children }: RefusalProps) {
  useDismiss(useRef(null), true, onDismiss);
  useSuspendNativeViews(true);
  return (
    <Overlay>
      <p
        className="toast refusal"
        role="alert"
        style={{ left: `min(${below.left}px, 100vw - 348px)`, top: below.bottom }}
      >
        <CircleAlert className="icon" />
        <span className="wrap-anywhere">{children}</span>
      </p>
    </Overlay>
  );
}
