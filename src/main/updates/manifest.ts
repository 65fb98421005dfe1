import { z } from 'zod';

const DesktopReleaseArtifact = z.object({
  os: z.enum(['mac', 'windows', 'linux']),
  arch: z.enum(['x64', 'arm64', 'universal']),
  kind: z.enum(['dmg', 'zip', 'exe', 'appimage', 'deb', 'rpm']),
  fileName: z.string().min(1),
  path: z.string().min(1),
  size: z.int().min(0),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
});

/** What the release site says of the latest release. It only tells: nothing is downloaded from it. */
export const DesktopReleaseManifest = z.object({
  schemaVersion: z.literal(1),
  product: z.literal('halvek-evu'),
  channel: z.literal('stable'),
  version: z.string(),
  releasedAt: z.iso.datetime({ offset: true }),
  commit: z.string(),
  minimumSupportedVersion: z.string(),
  notes: z.string(),
  artifacts: z.array(DesktopReleaseArtifact),
});
export type DesktopReleaseManifest = z.infer<typeof DesktopReleaseManifest>;
