import { useState } from 'react';
import { withTexts } from '../../texts.ts';
import { Lightbox } from '../Lightbox.tsx';

const { useText } = withTexts(
  { image: 'image', unavailable: 'image unavailable' },
  { image: 'imagem', unavailable: 'imagem indisponível' },
);

/** A picture in an agent's text. Only https ones are fetched, and without anything that tells who asks. */
export function MarkdownImage({ src, alt }: { src: string; alt: string }) {
  const t = useText();
  const [failed, setFailed] = useState(false);
  const [enlarged, setEnlarged] = useState(false);
  const label = alt.trim() || t('image');
  if (!/^https:\/\//i.test(src)) return <em className="text-muted">{label}</em>;
  if (failed) {
    return (
      <em className="text-muted" title={src}>
        {label} ({t('unavailable')})
      </em>
    );
  }
  const picture = { src, alt: label, referrerPolicy: 'no-referrer', crossOrigin: 'anonymous' } as const;
  return (
    <>
      <button type="button" className="max-w-full cursor-zoom-in" onClick={() => setEnlarged(true)}>
        <img
          {...picture}
          title={label}
          loading="lazy"
          decoding="async"
          className="max-h-48 max-w-full rounded-6"
          onError={() => setFailed(true)}
        />
      </button>
      {enlarged && <Lightbox {...picture} onClose={() => setEnlarged(false)} />}
    </>
  );
}
