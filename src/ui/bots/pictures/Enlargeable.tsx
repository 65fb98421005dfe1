import { type ComponentProps, useState } from 'react';
import { Lightbox } from '../../kit/index.ts';
import { useText } from '../texts.ts';

/** A picture that fills the window when it is pressed. */
export function Enlargeable({ alt, ...image }: ComponentProps<'img'>) {
  const t = useText();
  const [isLarge, setLarge] = useState(false);
  return (
    <>
      <button
        type="button"
        className="flex max-w-full flex-none cursor-zoom-in"
        title={t('bots.chat.image.open')}
        onClick={() => setLarge(true)}
      >
        <img alt={alt} {...image} />
      </button>
      {isLarge && <Lightbox src={image.src} alt={alt} onClose={() => setLarge(false)} />}
    </>
  );
}
