import type { EvolutionSettings, EvolutionSettingsPatch } from '@halvek/shared/domain/evolution/settings';

const differing = (before: Record<string, unknown>, after: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(after).flatMap(([key, value]): [string, unknown][] => {
      if (typeof value !== 'object' || value === null) return value === before[key] ? [] : [[key, value]];
      const inner = differing(before[key] as never, value as never);
      return Object.keys(inner).length > 0 ? [[key, inner]] : [];
    }),
  );

/** Only what the person has changed, so that what has changed elsewhere meanwhile stays. */
export const settingsPatch = (loaded: EvolutionSettings, edited: EvolutionSettings): EvolutionSettingsPatch =>
  differing(loaded, edited);
