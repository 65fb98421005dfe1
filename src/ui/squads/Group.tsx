import { type ReactNode, useId } from 'react';
import { Problem } from '../kit/index.ts';

export interface GroupProps {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  children: ReactNode;
}

/** A field whose control is several buttons: a label above them, help and error below. */
export function Group({ label, hint, error, children }: GroupProps) {
  const id = useId();
  return (
    <div className="field" role="group" aria-labelledby={id}>
      <span id={id} className="field-label">
        {label}
      </span>
      <div>{children}</div>
      {hint && <p className="field-hint">{hint}</p>}
      <Problem>{error}</Problem>
    </div>
  );
}
