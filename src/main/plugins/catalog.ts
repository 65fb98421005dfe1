import type { PluginCatalogEntry } from '@halvek/shared/domain/plugin';
import { product } from '@halvek/shared/product';
import { pluginCatalogUrl } from '../common/endpoints.ts';
import { sentences } from '../common/sentences.ts';

const describe = sentences({
  'linear-sync': {
    en: "Mirrors a mission's cards as issues in Linear.",
    pt: 'Espelha os cards de uma missão como issues no Linear.',
  },
  'slack-notify': {
    en: 'Tells a Slack channel when a card asks a question or a mission ends.',
    pt: 'Avisa um canal do Slack quando um card faz uma pergunta ou uma missão termina.',
  },
  'github-issues': {
    en: 'Starts missions from GitHub issues, and reports back on them.',
    pt: 'Inicia missões a partir de issues do GitHub e responde nelas.',
  },
  'postgres-tools': {
    en: 'An MCP server that shows agents the schema of a PostgreSQL database.',
    pt: 'Um servidor MCP que mostra aos agentes o esquema de um banco PostgreSQL.',
  },
  'testing-skills': {
    en: 'Skills for unit, browser and accessibility tests.',
    pt: 'Skills para testes de unidade, de navegador e de acessibilidade.',
  },
  'high-contrast': { en: 'A theme with stronger contrasts.', pt: 'Um tema com contrastes mais fortes.' },
});

const PLUGIN_CATALOG: [id: Parameters<typeof describe>[0], name: string, tags: string[]][] = [
  ['linear-sync', 'Linear Sync', ['integration', 'board']],
  ['slack-notify', 'Slack Notify', ['integration', 'chat']],
  ['github-issues', 'GitHub Issues', ['integration', 'missions']],
  ['postgres-tools', 'Postgres Tools', ['mcp', 'database']],
  ['testing-skills', 'Testing Skills', ['skills', 'testing']],
  ['high-contrast', 'High Contrast', ['theme']],
];

/** Empty without a configured place: a package name of our choosing could be registered by anyone. */
export const pluginCatalog = (): PluginCatalogEntry[] => {
  const base = pluginCatalogUrl();
  if (!base) return [];
  return PLUGIN_CATALOG.map(([id, name, tags]) => ({
    entryId: `catalog-${id}`,
    id,
    name,
    description: describe(id),
    author: product.name,
    version: '1.0.0',
    tags,
    origin: { kind: 'git', value: `${base}/${id}.git` },
    verified: true,
  }));
};
