/** What a status of the updater means for the person. */
import {
  UPDATE_ERROR,
  type UpdateErrorCode,
  type UpdateInstall,
  type UpdateStatus,
} from '@halvek/shared/domain/appUpdate';
import type { Lookup } from '../../texts.ts';

/** "fallback": this copy can't update itself, so the person gets the new version from the website. */
export type UpdateView = 'fallback' | 'ready' | 'downloading' | 'downloaded' | 'installing' | 'error';

export const updateView = (status: UpdateStatus | null): UpdateView => {
  const install = status?.install;
  if (!install) return 'fallback';
  if (install.phase === 'error') return 'error';
  if (!install.supported || install.phase === 'unsupported') return 'fallback';
  return install.phase === 'idle' ? 'ready' : install.phase;
};

/** Something goes on, or went wrong: it shows whatever the last check for versions said. */
export const isActiveView = (view: UpdateView): boolean => view !== 'fallback' && view !== 'ready';

export const shownVersion = (status: UpdateStatus | null): string | undefined =>
  status?.latestVersion ?? status?.install?.downloadedVersion;

export const bannerTitle = (
  view: UpdateView,
  required: boolean,
  latestVersion: string,
  downloadedVersion: string | undefined,
  t: Lookup,
): string => {
  const version = latestVersion;
  switch (view) {
    case 'downloading':
      return t('update.downloading.title', { version });
    case 'downloaded':
      return t('update.downloaded.title', { version: downloadedVersion ?? version });
    case 'installing':
      return t('update.installing.title');
    case 'error':
      return t('update.error.title', { version });
    default:
      return required ? t('update.required.title', { version }) : t('update.available.title', { version });
  }
};

export const needsAdminPrompt = (install: UpdateInstall | undefined): boolean =>
  install?.method === 'deb' || install?.method === 'rpm';

/** With the system's packages nothing is installed when the app closes. */
export const downloadedBodyKey = (install: UpdateInstall | undefined) =>
  needsAdminPrompt(install) ? 'update.downloaded.bodyManual' : 'update.downloaded.body';

export const errorMessageKey = (code: UpdateErrorCode | undefined) => {
  switch (code) {
    case UPDATE_ERROR.downloadFailed:
      return 'update.error.downloadFailed';
    case UPDATE_ERROR.checksum:
      return 'update.error.checksum';
    case UPDATE_ERROR.installFailed:
      return 'update.error.installFailed';
    case UPDATE_ERROR.noFeed:
      return 'update.error.noFeed';
    default:
      return 'update.error.generic';
  }
};

export const unsupportedKey = (reason: UpdateInstall['reason']) => {
  switch (reason) {
    case 'dev-build':
      return 'update.settings.unsupported.devBuild';
    case 'unsigned-mac':
      return 'update.settings.unsupported.unsignedMac';
    case 'unknown-package':
      return 'update.settings.unsupported.unknownPackage';
    default:
      return 'update.settings.unsupported.generic';
  }
};

export const clampPercent = (percent: number | undefined): number =>
  percent !== undefined && Number.isFinite(percent) ? Math.min(100, Math.max(0, Math.round(percent))) : 0;

const UNITS = ['B', 'KB', 'MB', 'GB'];

export const formatBytes = (bytes: number, locale: string): string => {
  let value = Math.max(0, bytes);
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value.toLocaleString(locale, { maximumFractionDigits: unit === 0 ? 0 : 1 })} ${UNITS[unit]}`;
};
