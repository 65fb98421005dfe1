import { Check } from 'lucide-react';
import type { ReactNode } from 'react';

export interface ChipProps {
  on: boolean;
  onClick: () => void;
  children: ReactNode;
  disabled?: boolean;
  title?: string | undefined;
}

/** One of any number that can be on. */
export function Chip({ on, children, ...button }: ChipProps) {
  return (
    <button type="button" {...button} className="chip" aria-pressed={on}>
      {on && <Check className="icon icon-12" />}
      {children}
    </button>
  );
}
