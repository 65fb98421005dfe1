import { type ReactNode, useState } from 'react';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';
import { ipcMessage } from './errors.ts';

export interface ConfirmDialogProps {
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
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const run = async () => {
    setBusy(true);
    setFailure(null);
    try {
      await onConfirm();
      onClose();
    } catch (error) {
      setFailure(ipcMessage(error));
      setBusy(false);
    }
  };
  const footer = (
    <>
      <Button disabled={busy} onClick={onClose}>
        {cancel}
      </Button>
      <Button variant="danger" disabled={busy} onClick={run}>
        {busy && <i className="spinner" />}
        {confirm}
      </Button>
    </>
  );
  return (
    <Dialog title={title} busy={busy} onClose={onClose} footer={footer}>
      <div>{children}</div>
      {failure && (
        <p className="field-error" role="alert">
          {failure}
        </p>
      )}
    </Dialog>
  );
}
