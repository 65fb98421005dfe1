import { z } from 'zod';
import { AdapterId, Effort } from '../domain/adapter.ts';
import { ContextEngineSettings } from '../domain/contextEngine/settings.ts';
import { EvolutionSettings, EvolutionSettingsPatch } from '../domain/evolution/settings.ts';
import { MaestroSetting } from '../domain/maestroBackend.ts';
import { OnboardingTourPatch, OnboardingTourSettings } from '../domain/onboarding.ts';
import { OvixFlags } from '../domain/ovixFlags.ts';
import { PaneEngine } from '../domain/pane.ts';
import { TelemetryConsent } from '../domain/telemetryConsent.ts';
import { withoutDefaults } from '../schema.ts';

/** The user's configuration. Keys with a default came later, so that older records still load. */
export const Settings = z.object({
  locale: z.enum(['en', 'pt-BR', 'system']),
  maestro: MaestroSetting,
  maestroModel: z.string().nullable(), // null: the CLI chooses
  defaultAdapter: AdapterId,
  defaultEffort: Effort,
  defaultEngine: PaneEngine,
  voiceEnabled: z.boolean(),
  voiceProvider: z.enum(['groq', 'none']), // kept for older records; nothing reads it
  translateToEnglish: z.boolean(),
  groqApiKey: z.string(), // likewise
  openaiApiKey: z.string(), // empty: OPENAI_API_KEY of the environment
  maestroVoiceEnabled: z.boolean(),
  maestroVoiceName: z.string(),
  audioOutputDeviceId: z.string(), // empty: the system's default
  halvekVoiceMode: z.enum(['classic', 'realtime']).default('realtime'),
  halvekRealtimeModel: z.string().default('gpt-realtime-2.1'),
  geminiApiKey: z.string(), // empty: GEMINI_API_KEY of the environment
  gridLayout: z.string(),
  paneContextLimit: z.int().positive().nullable().default(120_000), // tokens; null: no limit
  contextEngine: ContextEngineSettings.prefault({}),
  ovixFlags: OvixFlags.prefault({}), // nothing reads them
  evolution: EvolutionSettings.prefault({}),
  remoteAllowPaneControl: z.boolean().default(false),
  botsDesktopControl: z.boolean().default(true),
  allowInsecureOvixOrigin: z.boolean().default(false), // heeded in development builds only
  paneMemoryGateDisabled: z.boolean().default(false),
  telemetryConsent: TelemetryConsent.default('unset'),
  depsSetupDone: z.boolean(),
  onboardingTour: OnboardingTourSettings.prefault({}),
});
export type Settings = z.infer<typeof Settings>;

/** What changes the settings: every key may be absent, and an absent key changes nothing. */
export const SettingsPatch = z
  .object({
    ...withoutDefaults(Settings.shape),
    onboardingTour: OnboardingTourPatch,
    evolution: EvolutionSettingsPatch,
  })
  .partial();
export type SettingsPatch = z.infer<typeof SettingsPatch>;
