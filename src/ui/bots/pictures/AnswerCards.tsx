/** Things that a bot has found on a web page. Their texts are the page's, and are shown as text only. */
import type { BotAnswerCard } from '@halvek/shared/domain/bot/answerCard';
import { ChevronLeft, ChevronRight, ExternalLink as LinkOut, ImageOff } from 'lucide-react';
import { useRef, useState } from 'react';
import { Badge, ExternalLink, IconButton, Lightbox } from '../../kit/index.ts';
import { useText } from '../texts.ts';

/** The site learns nothing of who looks. */
const anonymous = { referrerPolicy: 'no-referrer', crossOrigin: 'anonymous' } as const;
const around = (at: number, step: number, count: number) => (at + step + count) % count;

export function AnswerCards({ cards }: { cards: readonly BotAnswerCard[] }) {
  const t = useText();
  const row = useRef<HTMLDivElement>(null);
  const [open, setOpen] = useState<number | null>(null);
  const shots = cards.flatMap((card) => card.images.map((src) => ({ card, src })));
  const shot = open === null ? undefined : shots[open];
  const scroll = (step: number) =>
    row.current!.scrollBy({ left: step * (row.current!.firstElementChild!.clientWidth + 8), behavior: 'smooth' });
  return (
    <div className="relative">
      <div ref={row} className="answer-cards">
        {cards.map((card) => (
          <Card
            key={card.id}
            card={card}
            onOpen={(at) => setOpen(shots.findIndex((each) => each.card === card) + at)}
          />
        ))}
      </div>
      {cards.length > 2 && (
        <Arrows
          className="answer-scroll"
          back={t('bots.cards.scrollBack')}
          on={t('bots.cards.scrollOn')}
          onStep={scroll}
        />
      )}
      {shot && open !== null && (
        <Lightbox
          {...anonymous}
          src={shot.src}
          alt={shot.card.title || t('bots.cards.item')}
          onClose={() => setOpen(null)}
          onStep={shots.length > 1 ? (step) => setOpen(around(open, step, shots.length)) : undefined}
        >
          <b className="ink cut">{shot.card.title}</b>
          <span className="dim cut grow">{shot.card.subtitle}</span>
          {shots.length > 1 && (
            <span className="num dim">
              {open + 1} / {shots.length}
            </span>
          )}
        </Lightbox>
      )}
    </div>
  );
}

function Arrows({
  className,
  back,
  on,
  onStep,
}: {
  className: string;
  back: string;
  on: string;
  onStep: (step: number) => void;
}) {
  return (
    <div className={`answer-arrows ${className}`}>
      <IconButton label={back} onClick={() => onStep(-1)}>
        <ChevronLeft className="icon" />
      </IconButton>
      <IconButton label={on} onClick={() => onStep(1)}>
        <ChevronRight className="icon" />
      </IconButton>
    </div>
  );
}

function Card({ card, onOpen }: { card: BotAnswerCard; onOpen: (at: number) => void }) {
  const t = useText();
  const [at, setAt] = useState(0);
  const [broken, setBroken] = useState<string | null>(null);
  const { title, subtitle, price, rating, details, images, linkUrl } = card;
  const src = images[at];
  return (
    <article className="answer-card">
      <div className="answer-picture">
        {src && src !== broken ? (
          <button type="button" className="size-full cursor-zoom-in" onClick={() => onOpen(at)}>
            <img
              {...anonymous}
              src={src}
              alt={title || t('bots.cards.item')}
              loading="lazy"
              decoding="async"
              className="size-full object-cover"
              onError={() => setBroken(src)}
            />
          </button>
        ) : (
          <p className="empty h-full text-11">
            <ImageOff className="icon" />
            {t(src ? 'bots.cards.broken' : 'bots.cards.noPicture')}
          </p>
        )}
        {images.length > 1 && (
          <>
            <Arrows
              className="answer-photos"
              back={t('bots.cards.previousPhoto')}
              on={t('bots.cards.nextPhoto')}
              onStep={(step) => setAt(around(at, step, images.length))}
            />
            <span className="answer-count num">
              {at + 1}/{images.length}
            </span>
          </>
        )}
      </div>
      <div className="grid grid-cols-1 gap-1 p-2">
        <b className="ink line-clamp-2" title={title}>
          {title}
        </b>
        {subtitle && (
          <p className="dim cut text-11" title={subtitle}>
            {subtitle}
          </p>
        )}
        {(price || rating) && (
          <p className="row wrap items-baseline">
            {price && <b className="ink text-13">{price}</b>}
            <span className="dim text-11">{rating}</span>
          </p>
        )}
        {details.length > 0 && (
          <p className="chips gap-1">
            {details.slice(0, 4).map((detail, index) => (
              <Badge key={index} title={detail} className="max-w-full">
                <span className="cut">{detail}</span>
              </Badge>
            ))}
          </p>
        )}
        {linkUrl && (
          <ExternalLink href={linkUrl} title={linkUrl} className="row gap-1 text-11">
            {t('bots.cards.open')}
            <LinkOut className="icon icon-12" />
          </ExternalLink>
        )}
      </div>
    </article>
  );
}
