import type { ReactNode } from 'react';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { BackButton } from './BackButton.tsx';
import { takeLostFocus } from './focus.ts';

interface PageHeadProps {
  /** Leads to the cockpit, unless the page stands below another one. */
  onBack?: () => void;
  /** A small heading over the title. */
  label?: string;
  title: string;
  subtitle?: string;
  isChanged?: boolean;
  /** Controls, at the right. */
  children?: ReactNode;
}

/** The head of a page that is read from top to bottom, such as a list or a form. */
export function PageHead({ onBack, label, title, subtitle, isChanged, children }: PageHeadProps) {
  const t = useText();
  return (
    <header className="page-head">
      <BackButton onClick={onBack ?? (() => useApp.getState().setScreen('cockpit'))} />
      <div className="row wrap items-end">
        <div className="page-title">
          {label && <span className="label">{isChanged ? `${label} · ${t('common.changed')}` : label}</span>}
          <h1 ref={takeLostFocus} tabIndex={-1}>
            {title}
          </h1>
          {subtitle && <p>{subtitle}</p>}
        </div>
        {children}
      </div>
    </header>
  );
}
