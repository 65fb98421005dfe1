import { type MouseEvent, type ReactNode, useState } from 'react';
import { IconButton } from './IconButton.tsx';
import { Refusal } from './Refusal.tsx';
import { useAction } from './useAction.ts';

interface RequestButtonProps {
  label: string;
  request: () => Promise<unknown>;
  /** Its icon, and what stands there meanwhile. */
  children: ReactNode;
  waiting?: ReactNode;
}

/** An icon that asks for something, once at a time. When that is refused, the reason stands below it. */
export function RequestButton({ label, request, children, waiting = children }: RequestButtonProps) {
  const { busy, error, run, clearError } = useAction();
  const [place, setPlace] = useState<DOMRect | null>(null);
  const press = ({ currentTarget }: MouseEvent) => {
    if (busy) return;
    setPlace(currentTarget.getBoundingClientRect());
    void run(request);
  };
  return (
    <>
      <IconButton label={label} aria-busy={busy} onClick={press}>
        {busy ? waiting : children}
      </IconButton>
      {error !== null && place && (
        <Refusal below={place} onDismiss={clearError}>
          {error}
        </Refusal>
      )}
    </>
  );
}
