/** Finds our own agent CLI, which comes with the packaged app. */
import { access, constants } from 'node:fs/promises';
import { join } from 'node:path';
import { vendorKeysUnset } from '@halvek/adapters/evuAgent';
import { versionOf } from './detect.ts';
import { evuAgentBin } from './headless/claude.ts';
import { commandExists } from '../common/program.ts';
import { succeeds } from '../common/succeeds.ts';

export interface EvuAgentHarness {
  installed: boolean;
  binPath: string | null;
  version: string | null;
  versionOk: boolean | null;
}

/** The app and the CLI speak one version of their protocol. */
export const REQUIRED_EVU_AGENT_VERSION = '0.1.0';

const isWindows = process.platform === 'win32';
const NAME = 'evu-agent';

/** Never fails. An app that is not packaged takes the CLI from "EVU_AGENT_BIN" or the PATH. */
export const detectEvuAgentHarness = async ({
  packaged,
  resourcesPath,
}: {
  packaged: boolean;
  resourcesPath: string;
}): Promise<EvuAgentHarness> => {
  const bundled = join(resourcesPath, NAME, isWindows ? `${NAME}.exe` : NAME);
  const binPath = packaged ? bundled : evuAgentBin();
  if (!(await (packaged ? isExecutable(binPath) : commandExists(binPath)))) {
    return { binPath: null, installed: false, version: null, versionOk: null };
  }
  const version = await versionOf(binPath, { ...process.env, ...vendorKeysUnset() });
  return { binPath, installed: true, version, versionOk: versionMatchesPin(version) };
};

const isExecutable = (path: string) => succeeds(access(path, constants.X_OK));

/** A pre-release is another version. */
export const versionMatchesPin = (version: string | null): boolean =>
  version !== null && /\d+\.\d+\.\d+(?:[-+][\w.-]+)?/.exec(version)?.[0] === REQUIRED_EVU_AGENT_VERSION;
