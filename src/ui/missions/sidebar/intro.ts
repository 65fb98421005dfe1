/** The one-time introduction to missions: when it is due, and what closing it means. */
import { useTour } from '../../onboarding/tour.ts';
import { useApp } from '../../store/app.ts';
import { saveSettings } from '../../store/settings.ts';

interface MissionsIntroConditions {
  tourHydrated: boolean;
  tourActive: boolean;
  missionsIntroSeen: boolean;
  sidebarCollapsed: boolean;
}

export const shouldShowMissionsIntro = (conditions: MissionsIntroConditions): boolean =>
  conditions.tourHydrated && !conditions.tourActive && !conditions.missionsIntroSeen && !conditions.sidebarCollapsed;

export const useMissionsIntroDue = (): boolean => {
  const sidebarCollapsed = useApp((state) => state.sidebarCollapsed);
  return useTour(({ hydrated, active, missionsIntroSeen }) =>
    shouldShowMissionsIntro({ tourHydrated: hydrated, tourActive: active, missionsIntroSeen, sidebarCollapsed }),
  );
};

export const dismissMissionsIntro = async (): Promise<void> => {
  useTour.setState({ missionsIntroSeen: true });
  try {
    // This field alone: the rest of the record may have changed since the settings were last read.
    await saveSettings({ onboardingTour: { missionsIntroSeen: true } });
  } catch {
    // The introduction stays closed, and shows again at the next start.
  }
};
