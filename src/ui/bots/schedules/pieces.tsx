/** What the list of schedules and the two panels of a schedule share. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import type { ReactNode } from 'react';
import { BackButton, LoadFailure, Switch, takeLostFocus } from '../../kit/index.ts';

export interface PanelProps {
  bot: Bot;
  schedule: BotSchedule;
  onBack: () => void;
}

export const RESULT_TONE = {
  running: 'accent',
  waiting: 'warn',
  ok: 'accent',
  failed: 'error',
  skipped_busy: 'warn',
  no_progress: 'warn',
  interrupted: 'warn',
};

interface ViewHeadProps {
  back: string;
  onBack: () => void;
  icon: ReactNode;
  title: string;
  children?: ReactNode;
}

export function ViewHead({ back, onBack, icon, title, children }: ViewHeadProps) {
  return (
    <header className="chat-head">
      <BackButton label={back} onClick={onBack} />
      {icon}
      <h2 ref={takeLostFocus} tabIndex={-1} className="cut outline-none" title={title}>
        {title}
      </h2>
      {children}
    </header>
  );
}

interface NotLoadedProps {
  loading: string;
  /** Stands in place of `loading` once it has failed. */
  failure: string | null;
  onRetry: () => void;
}

export function NotLoaded({ loading, failure, onRetry }: NotLoadedProps) {
  if (failure !== null) return <LoadFailure title={failure} onRetry={onRetry} />;
  return (
    <p className="empty" role="status">
      {loading}
    </p>
  );
}

/** One pair of a `dl`. */
export function Meta({ label, value, className = '' }: { label: string; value: ReactNode; className?: string }) {
  return (
    <div className="min-w-0">
      <dt className="label">{label}</dt>
      <dd className={`whitespace-normal wrap-anywhere ${className}`}>{value}</dd>
    </div>
  );
}

interface SwitchStripProps {
  label: string;
  hint: string;
  checked: boolean;
  disabled: boolean;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

/** A panel's switch with what it means, and the panel's figures and buttons after it. */
export function SwitchStrip({ hint, children, ...toggle }: SwitchStripProps) {
  return (
    <div className="row wrap gap-x-3">
      <Switch {...toggle} />
      <div className="min-w-48 flex-1">
        <p className="ink">{toggle.label}</p>
        <p className="field-hint">{hint}</p>
      </div>
      {children}
    </div>
  );
}
