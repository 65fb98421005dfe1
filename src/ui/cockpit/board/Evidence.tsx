import type { BoardAttachment, BoardCard } from '@halvek/shared/domain/board';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Lightbox } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { DetailSection } from './DetailSection.tsx';
import type { TimeFormat } from './timeFormat.ts';

/** What agents and the person attached to a card. */
export function EvidenceSection({ card, time }: { card: BoardCard; time: TimeFormat }) {
  const t = useText();
  return (
    <DetailSection label={t('board.evidence')}>
      {card.attachments.length === 0 && <p className="dim">{t('board.noEvidence')}</p>}
      <AttachmentList ownerId={card.id} attachments={card.attachments}>
        {({ at, addedBy }) => (
          <p className="cut dim">
            {time(at)} <span className="accent">{addedBy}</span>
          </p>
        )}
      </AttachmentList>
    </DetailSection>
  );
}

interface AttachmentListProps {
  ownerId: string; // a card, or a mission
  attachments: readonly BoardAttachment[];
  /** What stands under each. */
  children?: (attachment: BoardAttachment) => ReactNode;
}

/** Files of a card or a mission: pictures can be enlarged, others are named. */
export function AttachmentList({ ownerId, attachments, children }: AttachmentListProps) {
  const [enlarged, setEnlarged] = useState<{ alt: string; src: string } | null>(null);
  if (attachments.length === 0) return null;
  return (
    <ul className="evidence">
      {attachments.map((attachment) => {
        const { id, title, mimeType } = attachment;
        const isImage = mimeType.startsWith('image/');
        return (
          <li key={id} className={isImage ? '' : 'is-file'}>
            {isImage ? (
              <EvidenceThumb
                ownerId={ownerId}
                attachment={attachment}
                onEnlarge={(src) => setEnlarged({ alt: title, src })}
              />
            ) : (
              <p className="cut ink" title={title}>
                {title} ({mimeType})
              </p>
            )}
            {children?.(attachment)}
          </li>
        );
      })}
      {enlarged && <Lightbox {...enlarged} onClose={() => setEnlarged(null)} />}
    </ul>
  );
}

interface EvidenceThumbProps {
  ownerId: string;
  attachment: BoardAttachment;
  onEnlarge: (dataUrl: string) => void;
}

/** A picture among them. It may have 10 MiB, so it is read only when it comes into view. */
export function EvidenceThumb({ ownerId, attachment: { id, at, title }, onEnlarge }: EvidenceThumbProps) {
  const t = useText();
  const place = useRef<HTMLParagraphElement>(null);
  const [image, setImage] = useState<{ of: string; dataUrl: string | null } | null>(null);
  const key = `${ownerId} ${id} ${at}`; // a later copy of the same file can take its place
  useEffect(() => {
    let isCurrent = true;
    const show = (dataUrl: string | null) => isCurrent && setImage({ of: key, dataUrl });
    const observer = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      evu.board.readAttachment(ownerId, id).then(
        ({ dataUrl }) => show(dataUrl),
        () => show(null),
      );
    });
    if (place.current) observer.observe(place.current);
    return () => {
      isCurrent = false;
      observer.disconnect();
    };
  }, [ownerId, id, key]);

  const current = image?.of === key ? image : null;
  if (!current?.dataUrl) {
    return (
      <p ref={place} className="thumb thumb-text" title={title}>
        <span className="cut">{title}</span>
        <span>— {current ? t('board.evidenceError') : t('board.evidenceLoading')}</span>
      </p>
    );
  }
  const { dataUrl } = current;
  return (
    <button
      type="button"
      className="evidence-open"
      aria-label={t('board.evidenceEnlarge', { title })}
      title={title}
      onClick={() => onEnlarge(dataUrl)}
    >
      <img className="thumb" src={dataUrl} alt="" onError={() => setImage({ of: key, dataUrl: null })} />
      <span className="cut ink">{title}</span>
    </button>
  );
}
