import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { evuAgentBin, evuPlan } from '../../cli/headless/claude.ts';
import { probeVersion, type StreamPlan } from '../../cli/headless/plan.ts';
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
import { createClaudeRenderer } from '../render/claude.ts';
import { leadInOneProcess, planOptions } from './lead.ts';

export const EVU_ALIASES = ['evu-max', 'evu-core'] as const;
export const MAESTRO_DEFAULT_ALIAS = 'evu-max';

/** Our own agent CLI knows only its two names for models. */
export const resolveAlias = (model: string | null): string =>
  EVU_ALIASES.find((alias) => alias === model) ?? MAESTRO_DEFAULT_ALIAS;

export class EvuAgentMaestro implements Maestro<StreamPlan> {
  readonly id = 'evu-agent';
  readonly capabilities = () => ({ ...NO_CAPABILITIES, gateway: true });
  readonly createRenderer = createClaudeRenderer;

  hasCredential(env: Readonly<Record<string, string>> = {}): boolean {
    const files = [env['EVU_AGENT_AUTH'], process.env['EVU_AGENT_AUTH'], join(homedir(), '.evu-agent/auth.json')];
    return files.some((file) => file && existsSync(file));
  }

  async detect(env?: Readonly<Record<string, string>>): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion(evuAgentBin()),
      isLoggedIn: () => this.hasCredential(env),
      absent: say('evuNotFound'),
      loggedOut: say('evuLoggedOut'),
    });
  }

  configure(options: MaestroConfigureOptions): Promise<StreamPlan> {
    const common = planOptions({ ...options, defaultAdapter: null }, this.id);
    return evuPlan({ ...common, model: resolveAlias(common.model), deniedTools: ['Write', 'Edit', 'Bash'] });
  }

  start(options: MaestroStartOptions, plan: StreamPlan): Promise<MaestroHandle> {
    const ofRun = ['--evu-events', join(plan.configDir, 'events.ndjson'), '--session-id', options.missionId];
    return leadInOneProcess({ ...plan, args: plan.args.toSpliced(plan.args.indexOf('--model'), 0, ...ofRun) }, options);
  }
}
