import { ArrowLeft, ArrowRight, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { Avatar, Button } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { useStepKeys } from '../useStepKeys.ts';
import { IntroIllustration } from './IntroIllustration.tsx';
import { type SlideIndex, SLIDES } from './slides.ts';

/** What the app is for, in nine slides. `onFinish` hears of their end, and of a skip. */
export function WelcomeIntro({ onFinish }: { onFinish: () => void }) {
  const t = useText();
  const [index, setIndex] = useState(0);
  const isLast = index === SLIDES.length - 1;
  const next = () => (isLast ? onFinish() : setIndex(index + 1));
  const back = () => setIndex(Math.max(0, index - 1));
  useStepKeys(true, { next, back, end: onFinish });

  const { Icon, picture } = SLIDES[index]!;
  const texts = `onboarding.intro.slides.${index as SlideIndex}` as const;
  return (
    <section className="intro" aria-label={t('onboarding.intro.aria')}>
      <header className="row">
        <span className="label row gap-1.5">
          <Sparkles className="icon icon-12 accent" />
          Halvek Evu
        </span>
        <span className="grow" />
        <Button onClick={onFinish}>{t('onboarding.intro.skip')}</Button>
      </header>
      <div className="intro-slide" key={index}>
        <div className="intro-text" aria-live="polite">
          <Avatar size={36}>
            <Icon className="icon icon-16" />
          </Avatar>
          <span className="label">{t('onboarding.intro.kicker', { current: index + 1, total: SLIDES.length })}</span>
          <h1>{t(`${texts}.title`)}</h1>
          <p>{t(`${texts}.body`)}</p>
          <p className="intro-detail">{t(`${texts}.detail`)}</p>
        </div>
        <IntroIllustration kind={picture} />
      </div>
      <footer className="row">
        <div className="intro-dots" role="img" aria-label={t('onboarding.intro.progress')}>
          {SLIDES.map((_, place) => (
            <i key={place} data-place={place === index ? 'here' : place < index ? 'before' : 'after'} />
          ))}
        </div>
        <span className="grow" />
        <Button size="md" disabled={index === 0} onClick={back}>
          <ArrowLeft className="icon" />
          {t('onboarding.intro.back')}
        </Button>
        <Button variant="primary" size="md" onClick={next}>
          {isLast ? t('onboarding.intro.start') : t('onboarding.intro.next')}
          <ArrowRight className="icon" />
        </Button>
      </footer>
    </section>
  );
}
