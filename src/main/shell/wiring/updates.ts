import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { relaunch } from '../../../runtime/relaunch.ts';
import { updateFeedUrl, updateManifestUrl } from '../../cli/endpoints.ts';
import { UpdateCheckService } from '../../updates/check.ts';
import { type FeedConfig, feedError, findUpdate, readFeedConfig } from '../../updates/feed.ts';
import { updateHandlers } from '../../updates/handlers.ts';
import { detectInstallMethod } from '../../updates/installMethod.ts';
import { createPackageInstaller } from '../../updates/packageInstaller.ts';
import { relaunchOutsideProcessTree } from '../../updates/relaunchApart.ts';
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
      const config = await feedConfig(identity);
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

/** A package brings its feed's address along. A developer's copy has only the one that it is given. */
const feedConfig = async ({ packaged, resources, userData }: UpdatesOptions['identity']): Promise<FeedConfig> => {
  const url = updateFeedUrl();
  if (url && !packaged) {
    const file = path.join(userData, 'dev-app-update.yml');
    const lines = ['provider: generic', `url: ${JSON.stringify(url)}`, 'updaterCacheDirName: halvek-evu-updater-dev'];
    await writeFile(file, `${lines.join('\n')}\n`);
    return (await readFeedConfig(file))!;
  }
  const built = await readFeedConfig(path.join(resources, 'app-update.yml'));
  const config = url
    ? { provider: 'generic' as const, updaterCacheDirName: 'halvek-evu-updater', ...built, url }
    : built;
  if (config) return config;
  throw feedError('ERR_UPDATER_CHANNEL_FILE_NOT_FOUND', 'This build does not know where updates come from.');
};

const restartInto = async (execPath: string, env: NodeJS.ProcessEnv) => {
  const args = [...process.execArgv, ...process.argv.slice(1)];
  if (!(await relaunchOutsideProcessTree({ pid: process.pid, execPath, args, env }))) relaunch(execPath, args);
  process.exit(0);
};
