/** Whether a newer release exists, and how far its installation is. */
import { z } from 'zod';
import { text } from '../schema.ts';

export const UpdateState = z.enum(['up-to-date', 'available', 'required', 'unknown']);
export type UpdateState = z.infer<typeof UpdateState>;

export const UpdateInstallPhase = z.enum(['unsupported', 'idle', 'downloading', 'downloaded', 'installing', 'error']);
export type UpdateInstallPhase = z.infer<typeof UpdateInstallPhase>;

/** How this copy of the application was installed. */
export const UpdateInstallMethod = z.enum(['appimage', 'deb', 'rpm', 'nsis', 'mac', 'none']);
export type UpdateInstallMethod = z.infer<typeof UpdateInstallMethod>;

export const UPDATE_ERROR = {
  downloadFailed: 'update/download-failed',
  checksum: 'update/checksum',
  installFailed: 'update/install-failed',
  noFeed: 'update/no-feed',
} as const;
export type UpdateErrorCode = (typeof UPDATE_ERROR)[keyof typeof UPDATE_ERROR];

export const UpdateInstallProgress = z.object({
  percent: z.number().min(0).max(100),
  transferred: z.number(), // bytes
  total: z.number(),
  bytesPerSecond: z.number(),
});
export type UpdateInstallProgress = z.infer<typeof UpdateInstallProgress>;

export const MAX_UPDATE_ERROR_MESSAGE = 500;

export const UpdateInstall = z.object({
  phase: UpdateInstallPhase,
  method: UpdateInstallMethod,
  supported: z.boolean(),
  reason: z // why it isn't supported
    .enum(['dev-build', 'unsigned-mac', 'sandboxed-package', 'unknown-package', 'unsupported-platform'])
    .optional(),
  progress: UpdateInstallProgress.optional(), // while downloading
  downloadedVersion: z.string().optional(),
  errorCode: z.enum(UPDATE_ERROR).optional(),
  errorMessage: text(MAX_UPDATE_ERROR_MESSAGE).optional(),
});
export type UpdateInstall = z.infer<typeof UpdateInstall>;

export const UpdateStatus = z.object({
  state: UpdateState,
  currentVersion: z.string(),
  latestVersion: z.string().optional(), // this and the next two: after a successful check
  releasedAt: z.iso.datetime({ offset: true }).optional(),
  notes: z.string().optional(),
  checkedAt: z.iso.datetime({ offset: true }),
  notConfigured: z.boolean().optional(), // there is nobody to ask
  install: UpdateInstall.optional(),
});
export type UpdateStatus = z.infer<typeof UpdateStatus>;
