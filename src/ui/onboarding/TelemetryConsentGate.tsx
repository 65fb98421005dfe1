import { shouldOfferSkillReview } from '../cockpit/skillReview/shouldOfferSkillReview.ts';
import { Modal } from '../kit/index.ts';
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
  useSuspendNativeViews(true);
  return (
    <Modal unasked className="consent" label={t('telemetrySetup.title')}>
      <TelemetryConsentStep />
    </Modal>
  );
}
