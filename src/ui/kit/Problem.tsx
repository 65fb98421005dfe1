import { CircleAlert } from 'lucide-react';
import type { ComponentProps } from 'react';

/** What went wrong, if anything did: next to its cause, in words. */
export function Problem({ children, className = '', ...rest }: ComponentProps<'p'>) {
  return (
    children && (
      <p {...rest} className={`field-error ${className}`} role="alert">
        <CircleAlert className="icon icon-12" />
        <span className="grow wrap-anywhere">{children}</span>
      </p>
    )
  );
}
