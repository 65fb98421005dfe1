import type { TelemetryConsent } from '@halvek/shared/domain/telemetryConsent';
import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { AppState } from '../index.ts';

/** What the person changes is saved here. Crash reports follow their choice at once, but nobody waits for that. */
export const settingsHandlers = (
  state: Pick<AppState, 'getSettings' | 'settings'>,
  applyTelemetryConsent: (consent: TelemetryConsent) => void,
  languageChosen: () => void,
): Handlers<ChannelsOf<'settings'>> => ({
  'settings:get': () => state.getSettings(),
  'settings:set': (patch) => {
    const settings = state.settings.updateSettings(patch);
    applyTelemetryConsent(settings.telemetryConsent);
    if (patch.locale !== undefined) languageChosen();
    return settings;
  },
});
