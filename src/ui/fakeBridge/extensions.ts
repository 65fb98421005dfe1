/** Skills, a catalogue, and plug-ins in every state, for the fake bridge. */
import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';
import type {
  InstalledPlugin,
  PluginIntegrationState,
  PluginIntegrationStatus,
  PluginViewState,
} from '@halvek/shared/domain/plugin';
import { refuse, type Replies } from './fakeBridge.ts';

export const aSkill = (name: string, fields: Partial<InstalledSkill> = {}): InstalledSkill => ({
  id: name,
  name,
  description: 'A procedure that agents follow.',
  version: '1.0.0',
  tags: ['review', 'qa'],
  source: 'builtin',
  origin: 'builtin',
  path: `/home/ana/.evu/skills/${name}`,
  hasScripts: false,
  warnings: [],
  installedAt: 0,
  taught: false,
  ...fields,
});

export const aPlugin = (id: string, enabled = true): InstalledPlugin => ({
  pluginId: id,
  manifest: {
    id,
    name: id,
    version: '1.2.0',
    description: 'Mirrors the cards of a mission.',
    contributes: {
      settings: [
        { key: 'apiKey', label: 'API key', type: 'secret', required: true, description: 'From your account.' },
        { key: 'team', label: 'Team', type: 'string', default: 'core' },
        { key: 'quiet', label: 'Quiet', type: 'boolean' },
      ],
      integrations: [{ id: 'sync', name: 'Sync', command: 'node', bridge: id === 'starter' }],
      views: [{ id: 'main', title: 'Cards', icon: 'kanban', integration: 'sync' }],
    },
  },
  installPath: `/home/ana/plugins/${id}`,
  origin: { kind: 'git', value: `https://git.example/${id}.git` },
  enabled,
  installedAt: '2026-01-01T00:00:00.000Z',
  warnings: id === 'crasher' ? ['use of sudo'] : [],
  settings: {},
});

export const aStatus = (pluginId: string, state: PluginIntegrationState): PluginIntegrationStatus => ({
  pluginId,
  integrationId: 'sync',
  name: 'Sync',
  state,
  pid: null,
  restarts: 0,
  lastError: state === 'error' ? 'exited unexpectedly (code 1)' : null,
  missingSettings: state === 'missing_settings' ? ['apiKey'] : [],
  startedAt: null,
  log: state === 'running' ? [{ at: 0, level: 'info', message: 'ready, http port 41023' }] : [],
});

export const aView = (pluginId: string, reason: PluginViewState['reason']): PluginViewState => ({
  pluginId,
  viewId: 'main',
  pluginName: pluginId,
  title: 'Cards',
  icon: 'kanban',
  kind: 'integration',
  integrationId: 'sync',
  available: reason === null,
  reason,
  url: `evu-plugin://${pluginId}/`,
  generation: 1,
  canOpenInPane: reason === null,
});

const STATES: Record<string, [PluginIntegrationState, PluginViewState['reason']]> = {
  mirror: ['running', null],
  newcomer: ['missing_settings', 'missing_settings'],
  starter: ['starting', 'not_running'],
  crasher: ['error', 'not_running'],
  resting: ['stopped', 'not_running'],
  sleeper: ['disabled', 'disabled'],
};

export const extensionReplies = (): Replies => {
  let skills = [
    aSkill('review-gate'),
    aSkill('pdf', { source: 'github', hasScripts: true, warnings: ['use of sudo'] }),
  ];
  const plugins = new Map(Object.keys(STATES).map((id) => [id, aPlugin(id, id !== 'sleeper')]));
  const keep = (plugin: InstalledPlugin) => {
    plugins.set(plugin.pluginId, plugin);
    return { plugin };
  };
  return {
    'skill:list': () => skills,
    'skill:view': ({ skillId }) => ({ content: `---\nname: ${skillId}\n---\n\nFirst read the card.` }),
    'skill:installLink': ({ link }) => {
      const skill = aSkill(link.split('/')[1] ?? refuse('HANDLER_ERROR', 'nenhum SKILL.md encontrado na fonte'));
      skills = [...skills, skill];
      return { installed: [skill], replaced: [], left: [], skipped: [] };
    },
    'skill:installUpload': { installed: [], replaced: [], left: [], skipped: [], canceled: true },
    'skill:remove': ({ skillId }) => {
      skills = skills.filter(({ id }) => id !== skillId);
      return { removed: true };
    },
    'plugins:catalog': {
      entries: ['mirror', 'notifier'].map((id) => {
        const { manifest, origin } = aPlugin(id);
        const { name, version, description = '' } = manifest;
        return { entryId: id, id, name, version, description, origin, author: 'Ana', tags: ['board'], verified: true };
      }),
    },
    'plugins:list': () => ({ plugins: [...plugins.values()] }),
    'plugins:integrationStatus': { statuses: Object.entries(STATES).map(([id, [state]]) => aStatus(id, state)) },
    'plugins:installFromCatalog': ({ entryId }) => keep(aPlugin(entryId)),
    'plugins:import': ({ origin }) => keep({ ...aPlugin(origin.value.split('/').at(-1)!), origin }),
    'plugins:setEnabled': ({ pluginId, enabled }) => keep({ ...plugins.get(pluginId)!, enabled }),
    'plugins:setSettings': ({ pluginId, settings }) => keep({ ...plugins.get(pluginId)!, settings }),
    'plugins:remove': ({ pluginId }) => {
      plugins.delete(pluginId);
      return { pluginId };
    },
    'plugins:integrationRestart': ({ pluginId }) => ({ status: aStatus(pluginId, 'running') }),
    'plugins:view:open': ({ pluginId }) => aView(pluginId, STATES[pluginId]?.[1] ?? null),
    'plugins:view:bounds': { ok: true },
    'plugins:view:reload': { ok: true },
  };
};
