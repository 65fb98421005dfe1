import { RemoteSettingsSection, UpdateSettingsSection } from '../frame/index.ts';
import { Button, Choice, PageHead, Section, Toggle } from '../kit/index.ts';
import { useTour } from '../onboarding/tour.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { ContextEngineSection } from './ContextEngineSection.tsx';
import { EvuPlanUsage } from './credits/EvuPlanUsage.tsx';
import { FigmaSection } from './integrations/FigmaSection.tsx';
import { SupabaseIntegrationSection } from './integrations/SupabaseIntegrationSection.tsx';
import { VercelIntegrationSection } from './integrations/VercelIntegrationSection.tsx';
import { MaestroSection } from './maestro/MaestroSection.tsx';
import { PaneDefaultsSection } from './PaneDefaultsSection.tsx';
import { ProvidersSection } from './providers/ProvidersSection.tsx';
import { save } from '../store/settings.ts';
import { AudioOutputRow } from './voice/AudioOutputRow.tsx';
import { MaestroVoiceSection } from './voice/MaestroVoiceSection.tsx';

/** What the person can set. */
export function SettingsScreen() {
  const t = useText();
  const settings = useApp((state) => state.settings);
  const setScreen = useApp((state) => state.setScreen);
  if (!settings) return <p className="empty">{t('common.loading')}</p>;
  const replayTour = () => {
    useTour.getState().restart();
    setScreen('cockpit');
  };
  return (
    <div className="page">
      <div className="page-column page-wide">
        <PageHead title={t('settings.title')} />
        <Section title={t('onboarding.tour.replayTitle')} hint={t('onboarding.tour.replayHint')}>
          <Button variant="outline" className="justify-self-start" onClick={replayTour}>
            {t('onboarding.tour.replay')}
          </Button>
        </Section>
        <ProvidersSection settings={settings} />
        <MaestroSection settings={settings} />
        <PaneDefaultsSection settings={settings} />
        <ContextEngineSection engine={settings.contextEngine} />
        <Section title={t('settings.botsDesktop.title')} hint={t('settings.botsDesktop.hint')}>
          <Toggle
            label={t('settings.botsDesktop.label')}
            checked={settings.botsDesktopControl}
            onChange={(botsDesktopControl) => save({ botsDesktopControl })}
          />
        </Section>
        <Section title={t('settings.language')}>
          <Choice
            label={t('settings.language')}
            className="justify-self-start"
            options={[
              { value: 'system', label: t('settings.system') },
              { value: 'en', label: 'English' },
              { value: 'pt-BR', label: 'Português' },
            ]}
            value={settings.locale}
            onChange={(locale) => save({ locale })}
          />
        </Section>
        <Section title={t('settings.voice')}>
          <Toggle
            label={t('settings.voiceEnabled')}
            checked={settings.voiceEnabled}
            onChange={(voiceEnabled) => save({ voiceEnabled })}
          />
          <Toggle
            label={t('settings.translate')}
            checked={settings.translateToEnglish}
            onChange={(translateToEnglish) => save({ translateToEnglish })}
          />
          <AudioOutputRow
            deviceId={settings.audioOutputDeviceId}
            onChange={(audioOutputDeviceId) => save({ audioOutputDeviceId })}
          />
          <p className="field-hint">{t('settings.voiceIncludedNote')}</p>
        </Section>
        <MaestroVoiceSection settings={settings} />
        <FigmaSection />
        <SupabaseIntegrationSection />
        <VercelIntegrationSection />
        <EvuPlanUsage />
        <RemoteSettingsSection />
        <UpdateSettingsSection />
        <Section title={t('settings.telemetry')} hint={t('settings.telemetryHint')}>
          <Toggle
            label={t('settings.telemetryEnabled')}
            hint={t('settings.telemetryNote')}
            checked={settings.telemetryConsent === 'granted'}
            onChange={(granted) => save({ telemetryConsent: granted ? 'granted' : 'denied' })}
          />
        </Section>
      </div>
    </div>
  );
}
