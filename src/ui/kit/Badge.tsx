import type { ReactNode } from 'react';

interface BadgeProps {
  children: ReactNode;
  /** A colour as CSS knows it, such as "var(--color-agent-codex)" or "#c3a6ff". */
  accent?: string | undefined;
  title?: string | undefined;
  className?: string;
  'data-testid'?: string;
}

/** A name or a kind in a small frame. */
export function Badge({ accent, className = '', ...props }: BadgeProps) {
  return (
    <span
      {...props}
      className={`badge ${accent ? 'badge-tone' : ''} ${className}`}
      style={accent ? { '--tone': accent } : undefined}
    />
  );
}
