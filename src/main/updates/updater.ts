import {
  MAX_UPDATE_ERROR_MESSAGE,
  UPDATE_ERROR,
  type UpdateErrorCode,
  UpdateInstall,
  type UpdateInstallProgress,
} from '@halvek/shared/domain/appUpdate';
import { cutText } from '@halvek/shared/values';
import type { FeedUpdate } from './feed.ts';
import type { DetectedInstall } from './installMethod.ts';
import type { InstallResult, PackageInstaller } from './packageInstaller.ts';

const UPDATE_PROGRESS_THROTTLE_MS = 250;
/** The window hears that the installation was accepted before the app goes. */
const UPDATE_INSTALL_DELAY_MS = 250;

const OFFLINE =
  /ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EAI_AGAIN|ENETUNREACH|ERR_INTERNET_DISCONNECTED|ERR_NAME_NOT_RESOLVED|net::ERR_/;
const NO_FEED_CODE =
  /^ERR_UPDATER_(?:CHANNEL_FILE_NOT_FOUND|LATEST_VERSION_NOT_FOUND|NO_PUBLISHED_VERSIONS|INVALID_UPDATE_INFO)$/;

export interface AppUpdaterOptions {
  installedAs: DetectedInstall;
  /** null when there is nothing newer for this installation. */
  findUpdate: () => Promise<FeedUpdate | null>;
  /** Puts the file in the place of this version. With `restart` the new one starts, and this process is to end. */
  replaceApp: (file: string, restart: boolean) => void;
  /** The ordered end of all services. */
  prepareForInstall: () => Promise<void>;
  /** Ends this process; with `restart` this version starts anew. */
  exit: (restart: boolean) => void;
  packageInstaller: PackageInstaller | null;
  /** Starts the installed version and ends this one. */
  onPackageInstalled: (executable: string | null) => void;
  onChanged: (install: UpdateInstall) => void;
  log: (line: string) => void;
  /** For trying the screens: installing does nothing. */
  fakeInstall?: boolean;
  now?: () => number;
}

/** Downloads a new version and installs it, without the person leaving the app. */
export class AppUpdaterService {
  readonly #options: AppUpdaterOptions;
  #install: UpdateInstall;
  #file: string | undefined;
  #sha512 = '';
  #publishedAt = 0;
  #pending: NodeJS.Timeout | undefined;
  #offlineLogged = false;

  constructor(options: AppUpdaterOptions) {
    this.#options = options;
    const { installedAs } = options;
    this.#install = { phase: installedAs.supported ? 'idle' : 'unsupported', ...installedAs };
  }

  getInstall(): UpdateInstall {
    return this.#install;
  }

  /** Answers at once; the progress follows. */
  download(): UpdateInstall {
    const { phase } = this.#install;
    if (phase === 'idle' || phase === 'error') {
      this.#enter({ phase: 'downloading', progress: { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 } });
      void this.#download();
    }
    return this.#install;
  }

  install(): { accepted: boolean } {
    const { phase, method, downloadedVersion = '?' } = this.#install;
    if (phase !== 'downloaded') return { accepted: false };
    this.#enter({ phase: 'installing' });
    const { fakeInstall, packageInstaller, log } = this.#options;
    if (fakeInstall) {
      log(`[updates] EVU_UPDATE_FAKE_INSTALL: install of ${downloadedVersion} recorded, not quitting`);
    } else {
      const isPackage = method === 'deb' || method === 'rpm';
      const start = () =>
        packageInstaller && isPackage ? this.#installPackage(packageInstaller, method) : this.#quitAndInstall();
      setTimeout(() => void start(), UPDATE_INSTALL_DELAY_MS);
    }
    return { accepted: true };
  }

  /** For the very end of the process: whoever has downloaded a version gets it with the next start. */
  installOnQuit(): void {
    const { phase, method } = this.#install;
    const isPackage = method === 'deb' || method === 'rpm'; // needs a password
    if (phase !== 'downloaded' || isPackage || this.#options.fakeInstall) return;
    try {
      this.#options.replaceApp(this.#file!, false);
    } catch (error) {
      this.#options.log(`[updates] in-app update install failed: ${(error as Error).message}`);
    }
  }

  async #download(): Promise<void> {
    try {
      const update = await this.#options.findUpdate();
      if (!update) {
        const errorMessage = 'The update feed has no newer version for this installation.';
        return this.#enter({ phase: 'error', errorCode: UPDATE_ERROR.noFeed, errorMessage });
      }
      this.#file = await update.download((progress) => this.#showProgress(progress));
      this.#sha512 = update.sha512;
      this.#offlineLogged = false;
      this.#enter({ phase: 'downloaded', downloadedVersion: update.version });
    } catch (error) {
      this.#fail('download', error as Error);
    }
  }

  async #quitAndInstall(): Promise<void> {
    const { prepareForInstall, replaceApp, exit, log } = this.#options;
    await prepareForInstall().catch((error: Error) =>
      log(`[updates] shutdown before install failed: ${error.message}`),
    );
    try {
      replaceApp(this.#file!, true);
    } catch (error) {
      this.#fail('install', error as Error);
      return exit(true); // nothing works any more in this process
    }
    exit(false);
  }

  /** The app stays open meanwhile, so that the person can read what went wrong. */
  async #installPackage(installer: PackageInstaller, method: 'deb' | 'rpm'): Promise<void> {
    const { prepareForInstall, onPackageInstalled, log } = this.#options;
    const result = await installer
      .install(method, this.#file!, this.#sha512)
      .catch((error: Error): InstallResult => ({ ok: false, message: error.message }));
    if (!result.ok) return this.#fail('install', new Error(result.message));
    log(`[updates] ${method} ${this.#install.downloadedVersion ?? '?'} installed; restarting into it`);
    const executable = installer.installedExecutable();
    await prepareForInstall().catch((error: Error) => log(`[updates] shutdown after install failed: ${error.message}`));
    onPackageInstalled(executable);
  }

  #fail(step: 'download' | 'install', error: Error): void {
    const text = describe(error);
    if (!OFFLINE.test(text)) {
      this.#options.log(`[updates] in-app update ${step} failed: ${text}`);
    } else if (!this.#offlineLogged) {
      this.#options.log(`[updates] in-app update unavailable (offline): ${text}`);
      this.#offlineLogged = true;
    }
    const errorMessage = cutText(text, MAX_UPDATE_ERROR_MESSAGE);
    this.#enter({ phase: 'error', errorCode: classifyUpdateError(step, error), errorMessage });
  }

  /** The window gets the newest progress, but not every one. */
  #showProgress(progress: UpdateInstallProgress): void {
    const percent = Number.isFinite(progress.percent) ? Math.min(100, Math.max(0, progress.percent)) : 0;
    this.#install = { ...this.#install, progress: { ...progress, percent } };
    const wait = this.#publishedAt + UPDATE_PROGRESS_THROTTLE_MS - this.#now();
    if (wait <= 0) this.#publish();
    else this.#pending ??= setTimeout(() => this.#publish(), wait);
  }

  /** Progress belongs to a download and an error to its phase: both end with them. */
  #enter(change: Partial<UpdateInstall>): void {
    const { progress: _progress, errorCode: _code, errorMessage: _message, ...kept } = this.#install;
    this.#install = UpdateInstall.parse({ ...kept, ...change });
    this.#publish();
  }

  #publish(): void {
    clearTimeout(this.#pending);
    this.#pending = undefined;
    this.#publishedAt = this.#now();
    this.#options.onChanged(this.#install);
  }

  #now(): number {
    return this.#options.now?.() ?? Date.now();
  }
}

/** A failed request says only in its cause what went wrong. */
const describe = (error: Error): string => {
  const cause = error.cause as NodeJS.ErrnoException | undefined;
  const detail = cause?.message || cause?.code;
  return detail ? `${error.message}: ${detail}` : error.message;
};

export const classifyUpdateError = (
  step: 'download' | 'install',
  error: Error & { code?: unknown },
): UpdateErrorCode => {
  const { code, message } = error;
  if (step === 'install') return UPDATE_ERROR.installFailed;
  if (code === 'ERR_CHECKSUM_MISMATCH' || /checksum mismatch/i.test(message)) return UPDATE_ERROR.checksum;
  const saysNoFeed = /Cannot find channel|Cannot find latest|No published versions|HttpError: 404/.test(message);
  return NO_FEED_CODE.test(String(code)) || saysNoFeed ? UPDATE_ERROR.noFeed : UPDATE_ERROR.downloadFailed;
};
