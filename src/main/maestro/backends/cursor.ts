import { cursorPlan, resolveCursorBinary } from '../../cli/headless/cursor.ts';
import type { OneShotPlan } from '../../cli/headless/plan.ts';
import { isLoggedIn } from '../../cli/logins.ts';
import { say } from '../../cli/texts.ts';
import { run } from '../../common/run.ts';
import {
  type Maestro,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { detectionOf } from '../probe.ts';
import { createCursorRenderer } from '../render/cursor.ts';
import { leadTurnByTurn, planOptions } from './lead.ts';

const STATUS_PATIENCE_MS = 8000;

export class CursorMaestro implements Maestro<OneShotPlan> {
  readonly id = 'cursor';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createCursorRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    const found = await resolveCursorBinary();
    return detectionOf({
      version: found && found.version,
      // Its login may lie in the system's keychain.
      isLoggedIn: async () =>
        (await isLoggedIn('cursor', env)) ||
        (found !== null && (await run(found.command, ['status'], { timeoutMs: STATUS_PATIENCE_MS })).ok),
      absent: say('cursorNotFound'),
      loggedOut: say('cursorLoggedOut'),
    });
  }

  configure(options: MaestroConfigureOptions): Promise<OneShotPlan> {
    return cursorPlan(planOptions(options, this.id));
  }

  start(options: MaestroStartOptions, plan: OneShotPlan): Promise<MaestroHandle> {
    return leadTurnByTurn(plan, options);
  }
}
