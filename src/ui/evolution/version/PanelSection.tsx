import type { ReactNode } from 'react';

export function PanelSection({ title, aside, children }: { title: string; aside?: ReactNode; children: ReactNode }) {
  return (
    <section className="grid grid-cols-1 gap-2">
      <header className="row wrap justify-between gap-y-0">
        <h3 className="label">{title}</h3>
        <span className="dim text-11">{aside}</span>
      </header>
      {children}
    </section>
  );
}
