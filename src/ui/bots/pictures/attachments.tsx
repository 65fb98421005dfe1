/** The files that the person has attached to a message. */
import type { BotMessageAttachment } from '@halvek/shared/domain/bot/conversation';
import { FileText, ImageOff } from 'lucide-react';
import { Skeleton } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { Enlargeable } from './Enlargeable.tsx';
import { useStoredImage } from './useStoredImage.ts';

export function MessageAttachments({
  conversationId,
  attachments,
}: {
  conversationId: string;
  attachments: BotMessageAttachment[] | undefined;
}) {
  const t = useText();
  if (!attachments?.length) return null;
  return (
    <ul className="chips items-end justify-end" aria-label={t('bots.chat.attachment.listLabel')}>
      {attachments.map((attachment) =>
        attachment.kind === 'image' ? (
          <li key={attachment.id}>
            <AttachmentThumb conversationId={conversationId} attachment={attachment} className="size-20" />
          </li>
        ) : (
          <li key={attachment.id} className="chip chip-file pr-2.5">
            <FileChip attachment={attachment} />
          </li>
        ),
      )}
    </ul>
  );
}

interface ThumbProps {
  conversationId: string;
  attachment: BotMessageAttachment;
  /** Gives it its size. */
  className: string;
}

export function AttachmentThumb({ conversationId, attachment: { id, name }, className }: ThumbProps) {
  const t = useText();
  const src = useStoredImage(conversationId, id);
  if (src === undefined) return <Skeleton className={className} />;
  if (src === null) return <ImageOff className="icon faint" role="img" aria-label={t('bots.chat.image.unavailable')} />;
  return (
    <Enlargeable
      src={src}
      alt={t('bots.chat.attachment.image', { name })}
      title={name}
      className={`rounded-4 object-cover ${className}`}
    />
  );
}

const KB = 1024;
const MB = 1024 * KB;
const formatBytes = (bytes: number, locale: string): string => {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < MB) return `${Math.round(bytes / KB)} KB`;
  return `${(bytes / MB).toLocaleString(locale, { minimumFractionDigits: 1, maximumFractionDigits: 1 })} MB`;
};

export function FileChip({ attachment: { name, bytes } }: { attachment: BotMessageAttachment }) {
  const t = useText();
  return (
    <>
      <FileText className="icon dim" />
      <span className="cut max-w-48" title={name}>
        {name}
      </span>
      <span className="num faint">{formatBytes(bytes, t.locale)}</span>
    </>
  );
}
