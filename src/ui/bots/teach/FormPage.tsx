import type { ReactNode } from 'react';
import { Problem } from '../../kit/index.ts';

interface FormPageProps {
  label: string;
  busy: boolean;
  /** Stands where it is seen however far the page is scrolled. */
  problem: ReactNode;
  /** None where the screen's head has them. */
  buttons?: ReactNode;
  children: ReactNode;
}

/** A column that scrolls above a bar. While it is busy, none of its controls can be used. */
export function FormPage({ label, busy, problem, buttons, children }: FormPageProps) {
  return (
    <fieldset className="flex min-h-0 min-w-0 flex-1 flex-col" aria-label={label} disabled={busy}>
      <div className="page">
        <div className="page-column form grid-cols-[minmax(0,1fr)]">{children}</div>
      </div>
      {(buttons || problem) && (
        <div className="action-bar">
          <div>
            <span className="min-w-0 grow">
              <Problem>{problem}</Problem>
            </span>
            {buttons}
          </div>
        </div>
      )}
    </fieldset>
  );
}
