import { grokPlan } from '../../cli/headless/grok.ts';
import { type OneShotPlan, probeVersion } from '../../cli/headless/plan.ts';
import { isLoggedIn } from '../../cli/logins.ts';
import { say } from '../../cli/texts.ts';
import {
  type Maestro,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { detectionOf } from '../probe.ts';
import { createGrokRenderer } from '../render/grok.ts';
import { leadTurnByTurn, planOptions } from './lead.ts';

export class GrokMaestro implements Maestro<OneShotPlan> {
  readonly id = 'grok';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createGrokRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion('grok'),
      isLoggedIn: () => isLoggedIn('grok', env),
      absent: say('notFound', { command: 'grok' }),
      loggedOut: say('grokLoggedOut'),
    });
  }

  configure(options: MaestroConfigureOptions): Promise<OneShotPlan> {
    return grokPlan(planOptions(options, this.id));
  }

  start(options: MaestroStartOptions, plan: OneShotPlan): Promise<MaestroHandle> {
    return leadTurnByTurn(plan, options);
  }
}
