import { TriangleAlert } from 'lucide-react';
import { useText } from '../texts.ts';
import { Button } from './Button.tsx';

interface LoadFailureProps {
  title: string;
  hint?: string;
  onRetry: () => void;
}

/** Stands in place of what could not be loaded. */
export function LoadFailure({ title, hint, onRetry }: LoadFailureProps) {
  const t = useText();
  return (
    <div className="empty h-full" role="alert">
      <TriangleAlert className="icon" />
      <b className="wrap-anywhere">{title}</b>
      {hint && <p className="wrap-anywhere">{hint}</p>}
      <Button variant="outline" onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </div>
  );
}
