import type { ReactNode } from 'react';
import { Problem } from './Problem.tsx';

/** The look of inputs, selects and text areas. */
export const FIELD_LOOK = 'input w-auto py-0';
export const FIELD_BASE = 'input w-auto';
export const FIELD_COMPACT = 'input input-compact w-auto'; // for dense forms
export const FIELD_CLASS = 'input'; // over the full width

/** The ids of a control's hint and error, for its `aria-describedby`. */
export const describedBy = (id: string, hint?: ReactNode, error?: ReactNode): string | undefined =>
  [hint && `${id}-hint`, error && `${id}-error`].filter(Boolean).join(' ') || undefined;

export interface FieldProps {
  id: string; // the control's
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  errorTestId?: string;
  /** Stands at the right of the label, like a counter. */
  aside?: ReactNode;
  children: ReactNode;
  className?: string;
}

/**
 * A label above a control, its help and its error below. The control is the caller's, with the same `id`,
 * `aria-invalid` and `aria-describedby={describedBy(id, hint, error)}`.
 */
export function Field({ id, label, hint, error, errorTestId, aside, children, className = '' }: FieldProps) {
  return (
    <div className={`field ${className}`}>
      <div className="field-head">
        <label className="field-label" htmlFor={id}>
          {label}
        </label>
        {aside}
      </div>
      {children}
      {hint && (
        <p id={`${id}-hint`} className="field-hint">
          {hint}
        </p>
      )}
      <Problem id={`${id}-error`} data-testid={errorTestId}>
        {error}
      </Problem>
    </div>
  );
}
