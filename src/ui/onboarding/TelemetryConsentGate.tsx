import { useEffect, useRef } from 'react';
import { shouldOfferSkillReview } from '../cockpit/skillReview/shouldOfferSkillReview.ts';
import { Overlay, useFocusTrap } from '../kit/index.ts';
import { useMissionsIntroDue } from '../missions/sidebar/intro.ts';
import { useApp } from '../store/app.ts';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { useActiveWorkspace } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { TelemetryConsentStep } from './setup/TelemetryConsentStep.tsx';
import { useTour } from './tour.ts';

/** Asks those who were never asked whether errors may be reported, when nothing else introduces itself. */
export function TelemetryConsentGate() {
  const unanswered = useApp((state) => state.settings?.telemetryConsent === 'unset');
  const tourIsQuiet = useTour(({ hydrated, active }) => hydrated && !active);
  const introDue = useMissionsIntroDue();
  const offerDue = shouldOfferSkillReview(useActiveWorkspace());
  return unanswered && tourIsQuiet && !introDue && !offerDue && <Question />;
}

function Question() {
  const t = useText();
  const dialog = useRef<HTMLDivElement>(null);
  useSuspendNativeViews(true);
  useEffect(() => dialog.current?.focus(), []); // not a button: no answer is suggested, and Enter typed elsewhere gives none
  useFocusTrap(dialog, true, () => {}); // only an answer closes it
  return (
    <Overlay>
      <div className="backdrop">
        <div
          ref={dialog}
          className="dialog consent outline-none"
          role="dialog"
          aria-modal
          aria-label={t('telemetrySetup.title')}
          tabIndex={-1}
        >
          <TelemetryConsentStep />
        </div>
      </div>
    </Overlay>
  );
}
