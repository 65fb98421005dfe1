import type { BotMessage, BotMessageImage } from '@halvek/shared/domain/bot/conversation';
import { Download, ImageOff } from 'lucide-react';
import { useState } from 'react';
import { Button, ipcMessage, Problem } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { Enlargeable } from './Enlargeable.tsx';
import { useStoredImage } from './useStoredImage.ts';

/** The pictures that a bot has made in its turn. */
export function BotImages({ message: { conversationId, images } }: { message: BotMessage }) {
  if (images.length === 0) return null;
  return (
    <div className="row wrap items-start">
      {images.map((image) => (
        <BotImage key={image.id} conversationId={conversationId} image={image} />
      ))}
    </div>
  );
}

function BotImage({ conversationId, image }: { conversationId: string; image: BotMessageImage }) {
  const t = useText();
  const src = useStoredImage(conversationId, image.id);
  const [outcome, setOutcome] = useState<{ saved: boolean; error?: string }>({ saved: false });
  if (src === undefined)
    return <p className="empty h-40 w-64 rounded-8 bg-raised text-11">{t('bots.chat.image.loading')}</p>;
  if (src === null)
    return (
      <p className="card card-dashed dim flex h-16 w-64 items-center justify-center text-11">
        <ImageOff className="icon" />
        {t('bots.chat.image.unavailable')}
      </p>
    );
  const alt = image.alt.trim() || t('bots.chat.image.untitled');
  const save = () =>
    evu.bots
      .imageSave(conversationId, image.id)
      .then(setOutcome, (error: unknown) => setOutcome({ saved: false, error: ipcMessage(error) }));
  return (
    <figure className="min-w-0">
      <Enlargeable
        src={src}
        alt={alt}
        title={alt}
        width={image.width}
        height={image.height}
        className="max-h-72 w-auto max-w-full rounded-8 object-contain"
      />
      <figcaption className="mt-1">
        <Button size="xs" className="-ml-2" onClick={save}>
          <Download className="icon icon-12" />
          {t(outcome.saved ? 'bots.chat.image.saved' : 'bots.chat.image.save')}
        </Button>
        <Problem>{outcome.error}</Problem>
      </figcaption>
    </figure>
  );
}
