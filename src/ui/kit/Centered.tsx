import type { ReactNode } from 'react';
import { useText } from '../texts.ts';
import { Skeleton } from './Skeleton.tsx';

interface CenteredProps {
  icon?: ReactNode;
  title: string;
  hint?: string;
  action?: ReactNode;
}

/** What stands in the middle of a view that has nothing else to show. */
export function Centered({ icon, title, hint, action }: CenteredProps) {
  return (
    <div className="empty h-full">
      {icon}
      <b className="max-w-md">{title}</b>
      {hint && <p className="wrap-anywhere">{hint}</p>}
      {action}
    </div>
  );
}

/** Holds the place of a list or of figures. */
export function LoadingLines({ className = '' }: { className?: string }) {
  const t = useText();
  return (
    <div className={`grid gap-2.5 ${className}`} role="status">
      <span className="dim">{t('common.loading')}</span>
      <Skeleton className="w-3/5" />
      <Skeleton />
      <Skeleton className="w-4/5" />
    </div>
  );
}
