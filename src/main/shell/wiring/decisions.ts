import { serviceUrl } from '../../common/endpoints.ts';
import { createMaestroDecisionEngine, decisionEngineEnabled } from '../../decisions/facade.ts';
import { decisionHandlers } from '../../decisions/handlers.ts';
import { createMaestroDecisions } from '../../decisions/index.ts';
import { OvixDecisionProvider } from '../../decisions/provider.ts';
import { createDecisionTelemetry, type TraceOptions } from '../../decisions/trace.ts';
import { isAllowedOrigin } from '../../ovix/client/origin.ts';
import { createOvixPort, ovixRuntimeKind } from '../../ovix/createPort.ts';
import type { OvixServiceCredentials } from '../../ovix/port.ts';
import type { AppState } from '../../state/index.ts';

/** What opens the maker's services; null without an address or without a key. */
export const serviceCredentialsOf = (state: AppState): OvixServiceCredentials | null => {
  const { baseUrl: stored, key, deviceId } = state.serviceCredentials();
  const baseUrl = serviceUrl(stored);
  return baseUrl && key ? { baseUrl, key, deviceId } : null;
};

interface DecisionsOptions {
  state: AppState;
  packaged: boolean;
  env: NodeJS.ProcessEnv;
  store: TraceOptions['store'];
}

/** The port to the decision service, and the maestro's decisions over it. Before the tools, which word themselves by it. */
export const wireDecisions = ({ state, packaged, env, store }: DecisionsOptions) => {
  const credentials = () => serviceCredentialsOf(state);
  const allowInsecureOrigin = () => !packaged && state.getSettings().allowInsecureOvixOrigin;
  const secrets = () => [state.serviceCredentials().key, state.serviceCredentials().deviceId];
  const port = createOvixPort({
    env,
    packaged,
    credentials,
    allowInsecureOrigin,
    log: console.info,
    onFallback({ reason, code }) {
      if (env.EVU_OVIX_DEBUG === '1') console.info(`[ovix] fallback ${reason}${code ? ` (${code})` : ''}`);
    },
  });
  port?.start();
  state.attachOvix(port);

  /** With nobody to ask, the maestro must not be told to leave the models open: all panes would get the default. */
  const missing = (): string | null => {
    if (!decisionEngineEnabled(env, packaged)) return 'EVU_OVIX=1 AND OVIX_DECISION_ENGINE_ENABLED=1';
    return missingService();
  };
  const missingService = (): string | null => {
    if (ovixRuntimeKind(env, packaged) === 'fake') return null;
    const baseUrl = credentials()?.baseUrl;
    if (!baseUrl) return 'EVU_SERVICE_URL and EVU_ACCESS_KEY';
    return isAllowedOrigin(baseUrl, allowInsecureOrigin()) ? null : 'an https address in EVU_SERVICE_URL';
  };
  const engine = createMaestroDecisionEngine(new OvixDecisionProvider(port, secrets), () => !missing());
  console.info(`[ovix] decision engine ${engine ? 'ON (pane_create model routing)' : `off (needs ${missing()})`}`);
  state.decisionEngine = engine;

  const trace = { store, secrets };
  const decisionLog = createDecisionTelemetry(trace);
  const decisions = engine && createMaestroDecisions(() => engine, decisionLog);
  return {
    /** The port exists also without a service behind it; tools that could only fall back are then not offered. */
    hasService: () => port !== null && !missingService(),
    toolServices: { decisions: () => decisions, reportJudge: () => decisions, decisionLog },
    handlers: decisionHandlers(trace, () => state.get().activeWorkspaceId),
    stop: () => port?.stop(),
  };
};
