import { ArrowLeft, ArrowRight, Check, Sparkles, X } from 'lucide-react';
import { useEffect, useId, useRef } from 'react';
import { Button, IconButton, Overlay, useFocusTrap, useReturnFocus } from '../../kit/index.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useText } from '../../texts.ts';
import { selectCurrentStep, useTour } from '../tour.ts';
import { useStepKeys } from '../useStepKeys.ts';
import { getPosition } from './placement.ts';
import { findTourAnchor, TOUR_STEPS, type TourStep, tourStepIndex } from './steps.ts';
import { useTourAnchor } from './useTourAnchor.ts';

/** The current step of the tour, beside what it explains. */
export function TourOverlay() {
  const step = useTour(selectCurrentStep);
  return step && <CurrentStep step={step} />;
}

const MIDDLE = { left: '50%', top: '50%' }; // also after the window has changed its size
const SHIFT = {
  center: 'translate(-50%, -50%)',
  'top-left': undefined,
  'bottom-left': 'translateY(-100%)',
  right: 'translate(-100%, -50%)',
  left: 'translateY(-50%)',
};

function CurrentStep({ step: { id, anchor, placement } }: { step: TourStep }) {
  const t = useText();
  const titleId = useId();
  const popover = useRef<HTMLDivElement>(null);
  const { next, back, skip, finish } = useTour.getState();
  const box = useTourAnchor(anchor);
  const { left, top, width, origin } = getPosition(box, placement);
  /** Whoever presses the one button that is lit means it. */
  const pressShown = () => {
    const shown = anchor && findTourAnchor(anchor);
    if (!(shown instanceof HTMLButtonElement)) return;
    skip();
    shown.click();
  };
  const number = tourStepIndex(id) + 1;
  const isLast = id === 'finish';

  useSuspendNativeViews(true);
  useReturnFocus();
  useEffect(() => popover.current?.focus(), [id]);
  useFocusTrap(popover, true, skip);
  useStepKeys(true, { next, back, end: skip });

  return (
    <Overlay>
      <div className={`tour ${box ? '' : 'tour-dimmed'}`} aria-live="polite">
        {box && (
          <div
            className="tour-spot"
            onClick={pressShown}
            style={{ left: box.left - 5, top: box.top - 5, width: box.width + 10, height: box.height + 10 }}
          />
        )}
        <div
          ref={popover}
          className="tour-popover"
          style={{ ...(box ? { left, top } : MIDDLE), width, transform: SHIFT[origin] }}
          role="dialog"
          aria-modal
          aria-labelledby={titleId}
          tabIndex={-1}
        >
          <header className="row">
            {isLast ? (
              <span className="tour-done">
                <Check className="icon" />
              </span>
            ) : (
              <span className="label row gap-1.5">
                <Sparkles className="icon icon-12 accent" />
                {t('onboarding.tour.guide')}
              </span>
            )}
            <span className="grow" />
            <IconButton label={t('onboarding.tour.controls.skip')} onClick={skip}>
              <X className="icon" />
            </IconButton>
          </header>
          <h2 id={titleId}>{t(`onboarding.tour.steps.${id}.title`)}</h2>
          <p>{t(`onboarding.tour.steps.${id}.body`)}</p>
          <div className="progress">
            <i style={{ '--value': `${(number / TOUR_STEPS.length) * 100}%` }} />
          </div>
          <footer className="row wrap">
            <span className="dim whitespace-nowrap">
              {t('onboarding.tour.controls.step', { current: number, total: TOUR_STEPS.length })}
            </span>
            <div className="row ml-auto">
              <Button disabled={number === 1} onClick={back}>
                <ArrowLeft className="icon icon-12" />
                {t('onboarding.tour.controls.back')}
              </Button>
              {isLast ? (
                <Button variant="primary" onClick={finish}>
                  {t('onboarding.tour.controls.finish')}
                </Button>
              ) : (
                <Button variant="primary" onClick={next}>
                  {t('onboarding.tour.controls.next')}
                  <ArrowRight className="icon icon-12" />
                </Button>
              )}
            </div>
          </footer>
        </div>
      </div>
    </Overlay>
  );
}
