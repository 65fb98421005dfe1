import { lstatSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { cursorPlan, resolveCursorBinary } from '../../cli/headless/cursor.ts';
import type { OneShotPlan } from '../../cli/headless/plan.ts';
import {
  type Maestro,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { detectionOf, hasKey, probeOk } from '../probe.ts';
import { createCursorRenderer } from '../render/cursor.ts';
import { leadTurnByTurn, planOptions } from './lead.ts';

const STATUS_PROBE_MS = 8000;

/** Where the CLI may keep its login. */
export const cursorAuthCandidates = (): string[] => {
  const { CURSOR_CONFIG_DIR: own, XDG_CONFIG_HOME: config } = process.env;
  const folders = [
    ...(own ? [own] : []),
    ...(config ? [join(config, 'cursor')] : []),
    join(homedir(), '.config/cursor'),
    join(homedir(), '.cursor'),
  ];
  return folders.map((folder) => join(folder, 'auth.json'));
};

const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

export class CursorMaestro implements Maestro<OneShotPlan> {
  readonly id = 'cursor';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createCursorRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    const found = await resolveCursorBinary();
    return detectionOf({
      version: found && found.version,
      isLoggedIn: () =>
        hasKey(env, 'CURSOR_API_KEY') ||
        cursorAuthCandidates().some(exists) ||
        probeOk(found!.command, ['status'], STATUS_PROBE_MS),
      absent: 'CLI `cursor-agent` (or `agent`) not found on PATH.',
      loggedOut: 'Cursor CLI is installed but not logged in: run `cursor-agent login` or set a Cursor API key.',
    });
  }

  configure(options: MaestroConfigureOptions): Promise<OneShotPlan> {
    return cursorPlan(planOptions(options, this.id));
  }

  start(options: MaestroStartOptions, plan: OneShotPlan): Promise<MaestroHandle> {
    return leadTurnByTurn(plan, options);
  }
}
