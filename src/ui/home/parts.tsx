import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

interface HomeSectionProps {
  icon: LucideIcon;
  title: string;
  hint?: string | false;
  aside?: ReactNode;
  children: ReactNode;
}

export function HomeSection({ icon: Icon, title, hint, aside, children }: HomeSectionProps) {
  return (
    <section className="grid grid-cols-1 gap-2" aria-label={title}>
      <header className="row h-6">
        <Icon className="icon dim" />
        <h2 className="grow">{title}</h2>
        {aside}
      </header>
      {hint && <p className="dim mb-1 max-w-[96ch]">{hint}</p>}
      {children}
    </section>
  );
}

/** A place that is still empty. */
export function Nothing({ children }: { children: ReactNode }) {
  return <p className="card card-dashed dim">{children}</p>;
}

export function ThinBar({ share, color }: { share: number; color: string }) {
  return (
    <div className="progress" style={{ '--value': `${share}%`, '--tone': color }} aria-hidden>
      <i />
    </div>
  );
}
