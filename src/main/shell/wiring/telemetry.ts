import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { z } from 'zod';
import type { AppState } from '../../state/index.ts';
import type { Identity } from '../identity.ts';
import type { AnswerRequest } from '../ipc/registry.ts';
import { resolveSentryDsn } from '../../telemetry/dsn.ts';
import { TelemetryGate } from '../../telemetry/gate.ts';

/** Starts with what the person has chosen earlier, and follows each change of the settings. */
export const wireTelemetry = (
  state: AppState,
  { version, packaged }: Pick<Identity, 'version' | 'packaged'>,
  env: NodeJS.ProcessEnv,
) => {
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
  const handlers: Handlers<'settings:set'> = {
    'settings:set': (patch) => {
      const settings = state.settings.updateSettings(patch);
      void gate.apply(settings.telemetryConsent);
      return settings;
    },
  };
  return { gate, handlers };
};

const PageReport = z.object({ name: z.string(), message: z.string(), stack: z.string().nullable() });

/** Also takes the errors of the page, which are no request of any screen. */
export const withPageReports =
  (gate: Pick<TelemetryGate, 'report'>, answer: AnswerRequest): AnswerRequest =>
  async (sender, channel, input) => {
    if (channel !== 'telemetry:report') return answer(sender, channel, input);
    const { data } = PageReport.safeParse(input);
    if (!data) return { ok: false, code: 'BAD_INPUT', message: 'this is no crash report' };
    gate.report(data);
    return { ok: true, data: null };
  };
