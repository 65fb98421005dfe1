import { X } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useText } from '../texts.ts';
import { CancelButton, type FormDraft } from './CancelButton.tsx';
import { IconButton } from './IconButton.tsx';
import { Modal } from './Modal.tsx';

interface DialogProps {
  title: string;
  onClose: () => void;
  children: ReactNode;
  /** Its buttons, at the right. */
  footer?: ReactNode;
  /** At most this wide, in pixels. */
  width?: number;
  /** While something runs, only its end closes the dialog. */
  busy?: boolean;
  /** As `useForm` gives it; it can be canceled then. */
  form?: FormDraft;
  'data-testid'?: string;
}

/** Open while it is drawn. Over the cockpit or a plug-in's page, its user also calls `useSuspendNativeViews(true)`. */
export function Dialog({ title, onClose, children, footer, width = 440, busy = false, form, ...props }: DialogProps) {
  const t = useText();
  const hasInput = useRef(false);
  const close = () => {
    if (!busy) onClose();
  };
  /** A stray press must not cost what was written. */
  const closeIfUntouched = () => {
    if (!hasInput.current) close();
  };
  return (
    <Modal
      {...props}
      label={title}
      onEscape={close}
      onPressOutside={closeIfUntouched}
      onInput={() => (hasInput.current = true)}
      style={{ maxWidth: width }}
    >
      <header className="dialog-head">
        <h2>{title}</h2>
        {form?.isChanged && <span className="dim text-11">{t('common.changed')}</span>}
        <IconButton label={t('common.close')} onClick={close} disabled={busy}>
          <X className="icon" />
        </IconButton>
      </header>
      <div className="dialog-body">{children}</div>
      {footer && (
        <footer className="dialog-foot">
          {form && <CancelButton disabled={busy} form={form} onCancel={onClose} />}
          {footer}
        </footer>
      )}
    </Modal>
  );
}
