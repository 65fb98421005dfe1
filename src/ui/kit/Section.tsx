import type { ReactNode } from 'react';

/** A group of settings under a title. */
export function Section({ title, hint, children }: { title: string; hint?: ReactNode; children: ReactNode }) {
  return (
    <section className="settings-section">
      <header>
        <h2>{title}</h2>
        {hint && <p>{hint}</p>}
      </header>
      <div>{children}</div>
    </section>
  );
}

/** A setting: its name in one column, its control in the next, help below. */
export function Row({ label, hint, children }: { label: ReactNode; hint?: ReactNode; children: ReactNode }) {
  return (
    <div className="settings-row">
      <span>{label}</span>
      <div className="min-w-0">{children}</div>
      {hint && <p className="field-hint">{hint}</p>}
    </div>
  );
}
