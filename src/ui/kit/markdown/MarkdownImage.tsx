import { useState } from 'react';
import { create } from 'zustand';
import { withTexts } from '../../texts.ts';
import { Button } from '../Button.tsx';
import { Lightbox } from '../Lightbox.tsx';

const { useText } = withTexts(
  { image: 'image', unavailable: 'image unavailable', load: 'Show the image from {{host}}' },
  { image: 'imagem', unavailable: 'imagem indisponível', load: 'Mostrar a imagem de {{host}}' },
);

/** The addresses that the person has let load, until the window closes. */
const useLoaded = create<{ addresses: readonly string[] }>()(() => ({ addresses: [] }));
const load = (src: string) => useLoaded.setState(({ addresses }) => ({ addresses: [...addresses, src] }));

/**
 * A picture in an agent's text. Its address can carry out what the agent has read, so it is fetched only when the person
 * has seen from where; over https, and without anything that tells who asks.
 */
export function MarkdownImage({ src, alt }: { src: string; alt: string }) {
  const t = useText();
  const [failed, setFailed] = useState(false);
  const [enlarged, setEnlarged] = useState(false);
  const isLoaded = useLoaded(({ addresses }) => addresses.includes(src));
  const label = alt.trim() || t('image');
  const host = /^https:\/\//i.test(src) && URL.parse(src)?.host;
  if (!host) return <em className="text-muted">{label}</em>;
  if (!isLoaded) {
    return (
      <span className="text-muted">
        <em>{label}</em>{' '}
        <Button
          variant="outline"
          size="xs"
          className="h-auto max-w-full wrap-anywhere whitespace-normal"
          title={src}
          onClick={() => load(src)}
        >
          {t('load', { host })}
        </Button>
      </span>
    );
  }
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
