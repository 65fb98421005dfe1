import { type Attachment, humanSize } from '@halvek/shared/domain/attachment';
import { Paperclip, X } from 'lucide-react';
import { IconButton } from '../kit/index.ts';
import { useText } from '../texts.ts';

interface AttachmentChipsProps {
  files: readonly Attachment[];
  onRemove: (path: string) => void;
  /** For below a field of one line. */
  compact?: boolean;
}

/** The files that will be sent along. */
export function AttachmentChips({ files, onRemove, compact = false }: AttachmentChipsProps) {
  const t = useText();
  if (files.length === 0) return null;
  return (
    <div className="chips">
      {files.map(({ path, name, size }) => (
        <span key={path} className={`chip chip-file ${compact ? 'h-5 text-10' : ''}`} title={path}>
          <Paperclip className="icon icon-12" />
          <span className="cut max-w-48">{name}</span>
          <span className="faint">{humanSize(size)}</span>
          <IconButton label={t('attachments.remove')} small onClick={() => onRemove(path)}>
            <X className="icon icon-12" />
          </IconButton>
        </span>
      ))}
    </div>
  );
}
