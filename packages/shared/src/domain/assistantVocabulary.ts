/** What the voice and command assistant may name in its commands. */

export const HALVEK_SCREENS = ['home', 'cockpit', 'squads', 'settings', 'marketplace', 'skills', 'memory'] as const;

export const HALVEK_COCKPIT_TABS = ['terminals', 'board', 'skills'] as const;

/** Columns by rows. */
export const HALVEK_GRID_LAYOUTS = ['1x1', '2x1', '2x2', '3x2', '3x3'] as const;

/** The only settings that the assistant may read and change; never one that holds a key. */
export const HALVEK_SETTINGS_FIELDS = [
  'locale',
  'maestro',
  'maestroModel',
  'defaultAdapter',
  'defaultEffort',
  'defaultEngine',
  'voiceEnabled',
  'translateToEnglish',
  'maestroVoiceEnabled',
  'maestroVoiceName',
  'gridLayout',
] as const;
