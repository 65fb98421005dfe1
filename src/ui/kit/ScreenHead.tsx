import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useApp } from '../store/app.ts';
import { BackButton } from './BackButton.tsx';

interface ScreenHeadProps {
  icon: LucideIcon;
  title: string;
  /** What the screen is about just now, such as the project. */
  subject?: string | undefined;
  /** Stands behind the title. */
  note?: ReactNode;
  /** Controls, at the right. */
  children?: ReactNode;
}

/** The head of a screen that takes the whole window, with the way back to the cockpit. */
export function ScreenHead({ icon: Icon, title, subject, note, children }: ScreenHeadProps) {
  return (
    <header className="panel-head border-b border-line">
      <BackButton onClick={() => useApp.getState().setScreen('cockpit')} />
      <i className="mx-1 h-4 w-px flex-none bg-line-strong" />
      <Icon className="icon dim" />
      <h1 className="flex-none text-13">{title}</h1>
      {subject && (
        <span className="cut dim" title={subject}>
          · {subject}
        </span>
      )}
      {note}
      <span className="grow" />
      {children}
    </header>
  );
}
