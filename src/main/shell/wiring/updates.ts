import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { relaunch } from '../../../runtime/relaunch.ts';
import { updateManifestUrl } from '../../common/endpoints.ts';
import { UpdateCheckService } from '../../updates/check.ts';
import { feedConfigOf, findUpdate } from '../../updates/feed.ts';
import { updateHandlers } from '../../updates/handlers.ts';
import { detectInstallMethod } from '../../updates/installMethod.ts';
import { createPackageInstaller } from '../../updates/packageInstaller.ts';
import { restartInto } from '../../updates/relaunchApart.ts';
import { replaceApp } from '../../updates/replaceApp.ts';
import { AppUpdaterService } from '../../updates/updater.ts';
import type { Identity } from '../identity.ts';

interface UpdatesOptions {
  identity: Pick<Identity, 'packaged' | 'resources' | 'userData' | 'version'>;
  env: NodeJS.ProcessEnv;
  broadcast: Broadcast;
  /** The ordered end of all services. */
  shutdown: () => Promise<void>;
}

/** Makes the check for new versions, which is still to be started, and what installs them. */
export const wireUpdates = async ({ identity, env, broadcast, shutdown }: UpdatesOptions) => {
  const { packaged, resources, version } = identity;
  const installedAs = await detectInstallMethod({ packaged, resources, env });
  const log = (line: string) => console.warn(line);

  const appUpdater = new AppUpdaterService({
    installedAs,
    findUpdate: async () => {
      const config = await feedConfigOf(identity);
      return findUpdate({ config, httpsOnly: packaged, currentVersion: version, method: installedAs.method });
    },
    replaceApp: (file, restart) => replaceApp(installedAs.method, file, restart),
    prepareForInstall: shutdown,
    exit(restart) {
      if (restart) relaunch();
      process.exit(0);
    },
    packageInstaller: process.platform === 'linux' ? createPackageInstaller() : null,
    onPackageInstalled: (executable) => void restartInto(executable ?? process.execPath, env),
    onChanged: () => updates.installChanged(),
    log,
    fakeInstall: env.EVU_UPDATE_FAKE_INSTALL === '1',
  });
  const updates = new UpdateCheckService({
    currentVersion: version,
    manifestUrl: updateManifestUrl(),
    install: () => appUpdater.getInstall(),
    onChanged: (status) => broadcast('update:changed', status),
    log,
  });
  process.once('exit', () => appUpdater.installOnQuit());
  return { handlers: updateHandlers(updates, appUpdater), start: () => updates.start(), stop: () => updates.stop() };
};
