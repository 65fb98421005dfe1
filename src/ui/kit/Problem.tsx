import type { ReactNode } from 'react';

/** What went wrong, if anything did. */
export function Problem({ children, className = '' }: { children: ReactNode; className?: string }) {
  return (
    children && (
      <p className={`field-error wrap-anywhere ${className}`} role="alert">
        {children}
      </p>
    )
  );
}
