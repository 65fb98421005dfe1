import type { AppState } from '../../state/index.ts';
import { resolveSentryDsn } from '../../telemetry/dsn.ts';
import { TelemetryGate } from '../../telemetry/gate.ts';
import type { Identity } from '../identity.ts';

/** Crash reports. It starts with what the person has chosen earlier. */
export const wireTelemetry = (
  state: AppState,
  { version, packaged }: Pick<Identity, 'version' | 'packaged'>,
  env: NodeJS.ProcessEnv,
): TelemetryGate => {
  const gate = new TelemetryGate({
    dsn: resolveSentryDsn(env.EVU_SENTRY_DSN, env.EVU_SENTRY_DSN_DEFAULT).dsn,
    release: `halvek-evu@${version}`,
    environment: packaged ? 'production' : 'development',
    secrets: () => {
      const { openaiApiKey, geminiApiKey, groqApiKey } = state.getSettings();
      const { key, deviceId } = state.serviceCredentials();
      return [openaiApiKey, geminiApiKey, groqApiKey, key, deviceId];
    },
    env,
  });
  void gate.apply(state.getSettings().telemetryConsent);
  return gate;
};
