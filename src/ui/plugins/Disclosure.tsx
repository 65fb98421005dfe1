import { ChevronDown, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../kit/index.ts';

interface DisclosureProps {
  open: boolean;
  onChange: (open: boolean) => void;
  className: string;
  children: ReactNode;
}

/** Opens and folds what stands below it. */
export function Disclosure({ open, onChange, className, children }: DisclosureProps) {
  const Chevron = open ? ChevronDown : ChevronRight;
  return (
    <Button size="xs" className={className} aria-expanded={open} onClick={() => onChange(!open)}>
      <Chevron className="icon icon-12" />
      {children}
    </Button>
  );
}
