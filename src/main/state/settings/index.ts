import { findModelOption } from '@halvek/shared/domain/modelCatalog';
import type { Settings, SettingsPatch } from '@halvek/shared/ipc/settings';
import type { StateContext } from '../core/context.ts';
import { SettingsError } from '../core/errors.ts';
import { say } from '../texts.ts';
import { applySettingsPatch } from './patch.ts';

/** The user's settings: defaults, repair of stored ones, patches. */
export interface SettingsState {
  /** Fails with "SETTINGS_INVALID" for a maestro model that is not in the catalogue. The reply is the only news of it. */
  updateSettings(patch: SettingsPatch): Settings;
}

export const createSettingsState = ({ state, store }: StateContext<'models' | 'observers'>): SettingsState => ({
  updateSettings(patch) {
    const { maestroModel } = patch;
    if (typeof maestroModel === 'string' && !findModelOption(maestroModel)) {
      throw new SettingsError('SETTINGS_INVALID', say('unknownMaestroModel', { model: maestroModel }));
    }
    const before = store.snapshot.settings;
    const after = applySettingsPatch(before, patch);
    store.snapshot.settings = after;
    store.changed({ show: [], save: { meta: 'all' } });
    if (patch.evolution) state.observers.evolutionSettingsChanged(before.evolution, after.evolution);
    if (patch.openaiApiKey !== undefined || patch.geminiApiKey !== undefined) state.models.keysChanged();
    if (patch.locale !== undefined) void state.models.clisFresh(false, Infinity); // their hints are in the old language
    return after;
  },
});
