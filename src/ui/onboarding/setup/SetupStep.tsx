import type { ReactNode } from 'react';
import { useText } from '../../texts.ts';

interface SetupStepProps {
  title: string;
  subtitle: string;
  children: ReactNode;
}

/** One question of the first run. */
export function SetupStep({ title, subtitle, children }: SetupStepProps) {
  const t = useText();
  return (
    <div className="setup">
      <header>
        <span className="label">{t('app.tagline')}</span>
        <h1>{title}</h1>
        <p>{subtitle}</p>
      </header>
      {children}
    </div>
  );
}
