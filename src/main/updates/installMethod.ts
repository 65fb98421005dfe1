import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { UpdateInstall } from '@halvek/shared/domain/appUpdate';
import { isWithin } from '../common/folderWithin.ts';
import { run } from '../common/run.ts';

const CODESIGN_TIMEOUT_MS = 5000;

export type DetectedInstall = Pick<UpdateInstall, 'method' | 'supported' | 'reason'>;

interface InstalledAs {
  packaged: boolean;
  /** Where the package keeps the app's resources. */
  resources: string;
  env: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  isMacSigned?: () => Promise<boolean>;
}

const supported = (method: UpdateInstall['method']): DetectedInstall => ({ method, supported: true });
const unsupported = (reason: UpdateInstall['reason'], method: UpdateInstall['method'] = 'none'): DetectedInstall => ({
  method,
  supported: false,
  reason,
});

/**
 * What an AppImage starts inherits its variables: in the terminal of an editor that is one, they name the editor, and our
 * update would take its place.
 */
const isMountedAt = async (appDir: string | undefined, resources: string): Promise<boolean> =>
  Boolean(appDir) && isWithin(appDir!, resources).catch(() => false);

/** How this copy of the app came onto the machine, and whether it can replace itself. */
export const detectInstallMethod = async ({
  packaged,
  resources,
  env,
  platform = process.platform,
  isMacSigned = defaultIsMacSigned,
}: InstalledAs): Promise<DetectedInstall> => {
  if (!packaged && !env.EVU_UPDATE_FEED_URL) return unsupported('dev-build');
  if (platform === 'win32') return supported('nsis');
  if (platform === 'darwin') return (await isMacSigned()) ? supported('mac') : unsupported('unsigned-mac', 'mac');
  if (platform !== 'linux') return unsupported('unsupported-platform');
  if (env.APPIMAGE && (await isMountedAt(env.APPDIR, resources))) return supported('appimage');
  const type = (await readFile(path.join(resources, 'package-type'), 'utf8').catch(() => '')).trim();
  if (type === 'deb' || type === 'rpm') return supported(type);
  return unsupported(env.SNAP || env.FLATPAK_ID ? 'sandboxed-package' : 'unknown-package');
};

/** The folder "….app" around the running program. */
export const macBundle = (): string => path.resolve(process.execPath, '../../..');

const defaultIsMacSigned = async (): Promise<boolean> => {
  const args = ['-dv', '--verbose=2', macBundle()];
  const { ok, stdout, stderr } = await run('codesign', args, { timeoutMs: CODESIGN_TIMEOUT_MS });
  return ok && `${stderr}${stdout}`.includes('Authority=Developer ID Application');
};
