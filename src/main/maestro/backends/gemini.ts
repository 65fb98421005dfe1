import { geminiPlan } from '../../cli/headless/gemini.ts';
import { type OneShotPlan, probeVersion } from '../../cli/headless/plan.ts';
import { isLoggedIn } from '../../cli/logins.ts';
import { say } from '../../cli/texts.ts';
import { overviewOf } from '../../project/overview.ts';
import { GeminiUsageWatcher } from '../../panes/geminiWatcher.ts';
import {
  type Maestro,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { detectionOf } from '../probe.ts';
import { createGeminiRenderer } from '../render/gemini.ts';
import { leadTurnByTurn, planOptions } from './lead.ts';
import { type OneShotSpec, tellRequests } from './oneShot.ts';

export class GeminiMaestro implements Maestro<OneShotPlan> {
  readonly id = 'gemini';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createGeminiRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion('gemini'),
      isLoggedIn: () => isLoggedIn('gemini', env),
      absent: say('notFound', { command: 'gemini' }),
      loggedOut: say('geminiLoggedOut'),
    });
  }

  async configure(options: MaestroConfigureOptions): Promise<OneShotPlan> {
    return geminiPlan({ ...planOptions(options, this.id), overview: await overviewOf(options.workspace) });
  }

  start(options: MaestroStartOptions, plan: OneShotPlan): Promise<MaestroHandle> {
    return leadTurnByTurn(plan, options, { usageTap: geminiUsageTap(plan.env), isOverloaded: isGeminiOverloaded });
  }
}

/** It exits with the status of the service's answer, of which most systems keep the last eight bits. */
export const isGeminiOverloaded = (code: number): boolean =>
  [500, 502, 503, 504].some((status) => status % 256 === code % 256);

/** The CLI itself tells only the total of a turn, at its end; its session's file holds each request. */
const geminiUsageTap =
  (env: NodeJS.ProcessEnv): OneShotSpec['usageTap'] =>
  (sessionId, sinceMs, emit) => {
    const watcher = new GeminiUsageWatcher('maestro', '', '', () => {}, {
      env,
      sessionId,
      onRequest: tellRequests(sinceMs, emit),
    });
    watcher.start();
    return watcher;
  };
