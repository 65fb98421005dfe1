import type { InstalledPlugin } from '@halvek/shared/domain/plugin';

const BACKOFF_MS = [1000, 2000, 4000, 8000, 16_000];
const CRASH_WINDOW_MS = 10 * 60_000;

/** The crashes that count now, this one included, and how long to wait; no delay means giving up. */
export const afterCrash = (earlier: readonly number[], now: number) => {
  const exits = [...earlier.filter((at) => now - at <= CRASH_WINDOW_MS), now];
  return { exits, delayMs: BACKOFF_MS[exits.length - 1] };
};

/** What the person has filled in, over the manifest's defaults. */
export const effectiveSettings = ({ manifest, settings }: InstalledPlugin): Record<string, string> => ({
  ...Object.fromEntries(
    (manifest.contributes.settings ?? []).flatMap(({ key, default: value }) =>
      value === undefined ? [] : [[key, value]],
    ),
  ),
  ...settings,
});

export const missingRequired = (plugin: InstalledPlugin): string[] => {
  const values = new Map(Object.entries(effectiveSettings(plugin)));
  return (plugin.manifest.contributes.settings ?? [])
    .filter(({ key, required }) => required && !values.get(key)?.trim())
    .map(({ key }) => key);
};
