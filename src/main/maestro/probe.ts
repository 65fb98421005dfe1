import type { MaestroDetection } from './contract.ts';

interface Found {
  /** Null when the CLI is not there. */
  version: string | null;
  /** Asked only of a CLI that is there. */
  isLoggedIn: () => boolean | Promise<boolean>;
  absent: string;
  loggedOut: string;
}

export const detectionOf = async ({ version, isLoggedIn, absent, loggedOut }: Found): Promise<MaestroDetection> => {
  if (version === null) return { installed: false, ready: false, reason: absent };
  if (await isLoggedIn()) return { installed: true, version, ready: true };
  return { installed: true, version, ready: false, reason: loggedOut };
};
