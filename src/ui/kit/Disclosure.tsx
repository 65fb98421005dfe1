import { ChevronDown, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from './Button.tsx';

interface DisclosureProps {
  open: boolean;
  onChange: (open: boolean) => void;
  /** Where it stands; by default at the left edge of a column. */
  className?: string;
  children: ReactNode;
}

/** Opens and folds what stands below it. */
export function Disclosure({ open, onChange, className = '-ml-2 justify-self-start', children }: DisclosureProps) {
  const Chevron = open ? ChevronDown : ChevronRight;
  return (
    <Button size="xs" className={className} aria-expanded={open} onClick={() => onChange(!open)}>
      <Chevron className="icon icon-12" />
      {children}
    </Button>
  );
}
