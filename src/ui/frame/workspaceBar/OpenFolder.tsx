import { FolderPlus } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { IconButton, useAction } from '../../kit/index.ts';
import { pickAndOpenWorkspace } from '../../store/workspaces.ts';
import { useText } from '../../texts.ts';
import { Refusal } from './Refusal.tsx';

/** Opens a folder as a workspace. The system's dialog is a window of its own: one at a time is enough. */
export function OpenFolder() {
  const t = useText();
  const { busy, error, run, clearError } = useAction();
  const [place, setPlace] = useState<DOMRect | null>(null);
  const open = ({ currentTarget }: MouseEvent) => {
    if (busy) return;
    setPlace(currentTarget.getBoundingClientRect());
    void run(pickAndOpenWorkspace);
  };
  return (
    <>
      <IconButton label={t('workspace.open')} aria-busy={busy} onClick={open}>
        <FolderPlus className="icon" />
      </IconButton>
      {error !== null && place && (
        <Refusal below={place} onDismiss={clearError}>
          {error}
        </Refusal>
      )}
    </>
  );
}
