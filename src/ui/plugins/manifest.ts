import type { PluginManifest } from '@halvek/shared/domain/plugin';
import type { Lookup } from '../texts.ts';

/** The keys of the texts end in these names. */
export const capitalize = <Name extends string>(name: Name) =>
  (name.charAt(0).toUpperCase() + name.slice(1)) as Capitalize<Name>;

export const usesBridge = ({ contributes }: PluginManifest): boolean =>
  contributes.integrations?.some(({ bridge }) => bridge) ?? false;

export const contributesSummary = (t: Lookup, { contributes }: PluginManifest): string => {
  const lists = { ...contributes, mcp: Object.keys(contributes.mcpServers ?? {}) };
  const texts = (['agents', 'skills', 'mcp', 'themes', 'settings', 'integrations', 'views'] as const).flatMap(
    (kind) => {
      const count = lists[kind]?.length;
      return count ? [t(`plugins.contributes${capitalize(kind)}`, { count })] : [];
    },
  );
  return texts.join(' · ') || t('plugins.contributesNone');
};
