import type { Settings } from '@halvek/shared/ipc/settings';
import { useApp } from '../store/app.ts';
import { WelcomeIntro } from './intro/WelcomeIntro.tsx';
import { DependencySetup } from './setup/DependencySetup.tsx';
import { MaestroModelSetup } from './setup/MaestroModelSetup.tsx';
import { TelemetryConsentStep } from './setup/TelemetryConsentStep.tsx';
import { WorkspaceStep } from './setup/WorkspaceStep.tsx';
import { useTour } from './tour.ts';

type OnboardingStep = 'telemetry' | 'deps' | 'model' | 'workspace';

const STEPS = {
  telemetry: TelemetryConsentStep,
  deps: DependencySetup,
  model: MaestroModelSetup,
  workspace: WorkspaceStep,
};

/** The first question without an answer: after a restart, the person goes on there. */
const firstStep = (
  settings: Pick<Settings, 'telemetryConsent' | 'depsSetupDone' | 'onboardingTour'> | null,
): OnboardingStep => {
  if (!settings || settings.telemetryConsent === 'unset') return 'telemetry';
  if (!settings.depsSetupDone) return 'deps';
  return settings.onboardingTour.maestroModelStepDone ? 'workspace' : 'model';
};

/** The first run: an introduction, three questions, and the first project. */
export function Onboarding() {
  const settings = useApp((state) => state.settings);
  const introSeen = useTour((tour) => tour.introSeen);
  if (!introSeen && !settings?.depsSetupDone) return <WelcomeIntro onFinish={useTour.getState().markIntroSeen} />;
  const Step = STEPS[firstStep(settings)];
  return (
    <div className="page">
      <Step />
    </div>
  );
}
