import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { Settings } from '@halvek/shared/ipc/settings';

/** The settings of a fresh installation. Those that are not named here stand beside their field. */
export const defaultSettings = (): Settings =>
  Settings.parse({
    locale: 'system',
    maestro: 'auto',
    maestroModel: null,
    defaultAdapter: 'claude',
    defaultEffort: 'high',
    defaultEngine: 'real',
    voiceEnabled: true,
    voiceProvider: 'groq',
    translateToEnglish: true,
    groqApiKey: '',
    openaiApiKey: '',
    maestroVoiceEnabled: false,
    maestroVoiceName: 'onyx',
    audioOutputDeviceId: '',
    geminiApiKey: '',
    gridLayout: '2x2',
    depsSetupDone: false,
  } satisfies Partial<Settings>);

/** The state before anything has happened. */
export const defaultSnapshot = (): AppSnapshot => ({
  workspaces: [],
  activeWorkspaceId: null,
  panes: [],
  closedPanes: [],
  missions: [],
  tasks: [],
  boardColumns: [],
  boardCards: [],
  memory: [],
  customSquads: [],
  plugins: [],
  settings: defaultSettings(),
  onboarded: false,
  modelWindows: {},
  discoveredModels: {},
  clis: [],
  bots: [],
  botConversations: [],
  botDelegations: [],
  botGrants: [],
  botSchedules: [],
  webAccounts: [],
  webAccountGrants: [],
  webLoginRequests: [],
});
