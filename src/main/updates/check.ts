import { type UpdateInstall, type UpdateState, UpdateStatus } from '@halvek/shared/domain/appUpdate';
import { compareSemver } from '@halvek/shared/domain/semver';
import { DesktopReleaseManifest } from './manifest.ts';

const UPDATE_STARTUP_DELAY_MS = 10_000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 3_600_000;
const UPDATE_REQUEST_TIMEOUT_MS = 10_000;

interface UpdateCheckOptions {
  currentVersion: string;
  /** Without it there is nothing to ask, and the state stays unknown. */
  manifestUrl: string | null;
  /** How far the installation of an update is; it becomes part of the status. */
  install?: () => UpdateInstall;
  onChanged?: (status: UpdateStatus) => void;
  log?: (line: string) => void;
  now?: () => number;
}

/** Asks the release site whether there is a newer version, and whether this one is still supported. */
export class UpdateCheckService {
  readonly #options: UpdateCheckOptions;
  #status: UpdateStatus;
  #first: NodeJS.Timeout | undefined;
  #repeated: NodeJS.Timeout | undefined;
  /** A run of failures is logged once. */
  #failureLogged = false;

  constructor(options: UpdateCheckOptions) {
    this.#options = options;
    this.#status = this.#unknown();
  }

  start(): void {
    if (!this.#options.manifestUrl || this.#repeated) return;
    this.#first = setTimeout(() => void this.check(), UPDATE_STARTUP_DELAY_MS);
    this.#repeated = setInterval(() => void this.check(), UPDATE_CHECK_INTERVAL_MS);
  }

  stop(): void {
    clearTimeout(this.#first);
    clearInterval(this.#repeated);
  }

  getStatus(): UpdateStatus {
    return this.#withInstall(this.#status);
  }

  /** The installation has moved on. */
  installChanged(): void {
    this.#publish(this.#status);
  }

  /** Never fails. */
  async check(): Promise<UpdateStatus> {
    const { manifestUrl, log } = this.#options;
    if (!manifestUrl) return this.#publish(this.#unknown());
    try {
      const status = this.#statusOf(await fetchManifest(manifestUrl));
      this.#failureLogged = false;
      return this.#publish(status);
    } catch (error) {
      if (!this.#failureLogged) log?.(`[updates] manifest check unavailable: ${(error as Error).message}`);
      this.#failureLogged = true;
      return this.#publish(this.#unknown());
    }
  }

  #statusOf({ version, minimumSupportedVersion, releasedAt, notes }: DesktopReleaseManifest): UpdateStatus {
    const { currentVersion } = this.#options;
    let state: UpdateState = 'up-to-date';
    if (compareSemver(currentVersion, version) < 0) state = 'available';
    if (compareSemver(currentVersion, minimumSupportedVersion) < 0) state = 'required';
    return { state, currentVersion, latestVersion: version, releasedAt, notes, checkedAt: this.#time() };
  }

  #unknown(): UpdateStatus {
    const { currentVersion, manifestUrl } = this.#options;
    const status: UpdateStatus = { state: 'unknown', currentVersion, checkedAt: this.#time() };
    return manifestUrl ? status : { ...status, notConfigured: true };
  }

  #time(): string {
    return new Date(this.#options.now?.() ?? Date.now()).toISOString();
  }

  #withInstall({ install: _old, ...status }: UpdateStatus): UpdateStatus {
    const install = this.#options.install?.();
    return { ...status, ...(install && { install }) };
  }

  #publish(status: UpdateStatus): UpdateStatus {
    const before = JSON.stringify(this.#status);
    this.#status = UpdateStatus.parse(this.#withInstall(status));
    if (JSON.stringify(this.#status) !== before) this.#options.onChanged?.(this.#status);
    return this.#status;
  }
}

const fetchManifest = async (url: string): Promise<DesktopReleaseManifest> => {
  const response = await fetch(url, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.timeout(UPDATE_REQUEST_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`manifest request returned HTTP ${response.status}`);
  return DesktopReleaseManifest.parse(await response.json());
};
