import type { Settings, SettingsPatch } from '@halvek/shared/ipc/settings';
import type { StateContext } from '../core/context.ts';

/** The user's settings: defaults, repair of stored ones, patches. */
export interface SettingsState {
  /** Fails with "SETTINGS_INVALID" for a maestro model that is not in the catalogue. The reply is the only news of it. */
  updateSettings(patch: SettingsPatch): Settings;
}

export const createSettingsState = (_ctx: StateContext): SettingsState => ({
  updateSettings: () => {
    throw new Error('not built');
  },
});
