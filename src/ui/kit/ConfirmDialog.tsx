import type { ReactNode } from 'react';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';
import { Problem } from './Problem.tsx';
import { useAction } from './useAction.ts';

interface ConfirmDialogProps {
  title: string;
  children: ReactNode;
  /** The words on its two buttons. */
  confirm: string;
  cancel: string;
  onConfirm: () => unknown;
  onClose: () => void;
}

/** Asks before something is lost. It closes once that is done; a failure is shown in it, and can be tried again. */
export function ConfirmDialog({ title, children, confirm, cancel, onConfirm, onClose }: ConfirmDialogProps) {
  const { busy, error, run } = useAction();
  const answer = async () => {
    if (await run(async () => onConfirm())) onClose();
  };
  const footer = (
    <>
      <Button autoFocus disabled={busy} onClick={onClose}>
        {cancel}
      </Button>
      <Button variant="danger" disabled={busy} onClick={answer}>
        {busy && <i className="spinner" />}
        {confirm}
      </Button>
    </>
  );
  return (
    <Dialog title={title} busy={busy} onClose={onClose} footer={footer}>
      <div>{children}</div>
      <Problem>{error}</Problem>
    </Dialog>
  );
}
