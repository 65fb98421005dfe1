/** Plug-ins: what a manifest declares, what is installed, and how its integrations and views are doing. */
import { z } from 'zod';
import { count, epochMs, text } from '../schema.ts';
import { AdapterId, Effort } from './adapter.ts';

export const KEBAB_CASE = /^[a-z0-9]+(-[a-z0-9]+)*$/;
/** Wider than our own version pattern: plug-in authors may write leading zeros. */
const PLUGIN_VERSION = /^\d+\.\d+\.\d+(-[0-9A-Za-z-]+(\.[0-9A-Za-z-]+)*)?(\+[0-9A-Za-z-]+(\.[0-9A-Za-z-]+)*)?$/;
const SETTING_KEY = /^[a-zA-Z][a-zA-Z0-9_]*$/;
export const MAX_PLUGIN_VIEWS = 5;

const filled = () => z.string().min(1);
const textMap = () => z.record(z.string(), z.string());
const kebabCase = (what: string) => z.string().regex(KEBAB_CASE, `${what} must be kebab-case`);

/** Where a plug-in was installed from. */
export const PluginOrigin = z.object({
  kind: z.enum(['folder', 'zip', 'git', 'npm']),
  value: z.string(), // path, repository address or package specification
  ref: z.string().optional(), // git: the approved commit or tag, since a branch head moves
  marketplace: z.object({ handle: z.string(), slug: z.string(), version: z.string() }).optional(),
});
export type PluginOrigin = z.infer<typeof PluginOrigin>;

export const PluginManifestAgent = z.object({
  agentId: z.string(),
  name: z.string(),
  adapter: AdapterId,
  model: z.string().optional(),
  effort: Effort.optional(),
  systemPrompt: z.string().optional(),
  bestFor: z.array(z.string()).optional(),
});
export type PluginManifestAgent = z.infer<typeof PluginManifestAgent>;

/** A folder with a `SKILL.md`, relative to the plug-in's root. */
export const PluginManifestSkill = z.object({ path: z.string() });
export type PluginManifestSkill = z.infer<typeof PluginManifestSkill>;

export const PluginManifestMcpServer = z.object({
  command: z.string(),
  args: z.array(z.string()).optional(),
  env: textMap().optional(),
});
export type PluginManifestMcpServer = z.infer<typeof PluginManifestMcpServer>;

/** A style sheet, relative to the plug-in's root. */
export const PluginManifestTheme = z.object({ id: z.string(), name: z.string(), path: z.string() });
export type PluginManifestTheme = z.infer<typeof PluginManifestTheme>;

/** How the UI asks for the value; every value is stored as text. */
export const PluginSettingType = z.enum(['string', 'secret', 'boolean', 'number']);
export type PluginSettingType = z.infer<typeof PluginSettingType>;

export const PluginManifestSetting = z.object({
  key: z.string().regex(SETTING_KEY, 'setting key must be an identifier'),
  label: filled(),
  type: PluginSettingType,
  required: z.boolean().optional(), // integrations don't start while it is blank
  description: z.string().optional(),
  placeholder: z.string().optional(),
  default: z.string().optional(),
});
export type PluginManifestSetting = z.infer<typeof PluginManifestSetting>;

/** A program of the plug-in that we run and feed with events. */
export const PluginManifestIntegration = z.object({
  id: kebabCase('integration id'),
  name: filled(),
  description: z.string().optional(),
  command: filled(),
  args: z.array(z.string()).optional(),
  env: textMap().optional(),
  events: z.array(z.string()).optional(), // filters of `pluginEventMatches`
  bridge: z.boolean().optional(), // needs the companion bridge, to create and follow missions
});
export type PluginManifestIntegration = z.infer<typeof PluginManifestIntegration>;

/** A screen of the plug-in: served by one of its integrations, or a file in its folder. */
export const PluginManifestView = z
  .object({
    id: kebabCase('view id'),
    title: text(1, 40),
    icon: text(40).optional(),
    integration: kebabCase('view integration').optional(),
    path: z.string().startsWith('/', 'view path must start with "/"').optional(),
    entry: filled().optional(),
  })
  .refine(
    ({ integration, entry }) => (integration === undefined) !== (entry === undefined),
    'a view needs exactly one of integration / entry',
  );
export type PluginManifestView = z.infer<typeof PluginManifestView>;

export const PluginContributions = z.object({
  agents: z.array(PluginManifestAgent).optional(),
  skills: z.array(PluginManifestSkill).optional(),
  mcpServers: z.record(z.string(), PluginManifestMcpServer).optional(),
  themes: z.array(PluginManifestTheme).optional(),
  settings: z.array(PluginManifestSetting).optional(),
  integrations: z.array(PluginManifestIntegration).optional(),
  views: z.array(PluginManifestView).max(MAX_PLUGIN_VIEWS, `at most ${MAX_PLUGIN_VIEWS} views per plugin`).optional(),
});
export type PluginContributions = z.infer<typeof PluginContributions>;

/** The plug-in's `evu.plugin.json`. */
export const PluginManifest = z.object({
  id: kebabCase('plugin id'),
  name: filled(),
  version: z.string().regex(PLUGIN_VERSION, 'plugin version must be semver'),
  description: z.string().optional(),
  author: z.string().optional(),
  homepage: z.string().optional(),
  license: z.string().optional(),
  evuVersion: z.string().optional(),
  contributes: PluginContributions,
});
export type PluginManifest = z.infer<typeof PluginManifest>;

export const InstalledPlugin = z.object({
  pluginId: z.string(),
  manifest: PluginManifest,
  installPath: z.string(),
  origin: PluginOrigin,
  enabled: z.boolean(),
  installedAt: z.string(), // ISO date and time
  warnings: z.array(z.string()), // of the install's security scan
  settings: textMap().default({}), // what the user filled in, by key
});
export type InstalledPlugin = z.infer<typeof InstalledPlugin>;

/** A row of the built-in catalogue. */
export const PluginCatalogEntry = z.object({
  entryId: z.string(),
  id: z.string(), // of the plug-in that it installs
  name: z.string(),
  description: z.string(),
  author: z.string(),
  version: z.string(),
  tags: z.array(z.string()),
  origin: PluginOrigin,
  verified: z.boolean(),
  homepage: z.string().optional(),
});
export type PluginCatalogEntry = z.infer<typeof PluginCatalogEntry>;

export const PluginIntegrationState = z.enum([
  'disabled',
  'missing_settings',
  'starting', // also while it waits to be started again
  'running',
  'stopped', // on request, not by a crash
  'error',
]);
export type PluginIntegrationState = z.infer<typeof PluginIntegrationState>;

export const PluginIntegrationLogLevel = z.enum(['info', 'warn', 'error']);
export type PluginIntegrationLogLevel = z.infer<typeof PluginIntegrationLogLevel>;

export const PluginIntegrationLogEntry = z.object({
  at: epochMs(),
  level: PluginIntegrationLogLevel,
  message: z.string(),
});
export type PluginIntegrationLogEntry = z.infer<typeof PluginIntegrationLogEntry>;

export const PluginIntegrationStatus = z.object({
  pluginId: z.string(),
  integrationId: z.string(),
  name: z.string(),
  state: PluginIntegrationState,
  pid: z.number().nullable(),
  restarts: count(), // how often it exited unexpectedly
  lastError: z.string().nullable(),
  missingSettings: z.array(z.string()), // keys
  startedAt: epochMs().nullable(),
  log: z.array(PluginIntegrationLogEntry), // the last 50, oldest first
});
export type PluginIntegrationStatus = z.infer<typeof PluginIntegrationStatus>;

export const PluginViewUnavailableReason = z.enum(['disabled', 'missing_settings', 'not_running', 'no_port']);
export type PluginViewUnavailableReason = z.infer<typeof PluginViewUnavailableReason>;

export const PluginViewState = z.object({
  pluginId: z.string(),
  viewId: z.string(),
  pluginName: z.string(),
  title: z.string(),
  icon: z.string().nullable(),
  kind: z.enum(['integration', 'entry']),
  integrationId: z.string().nullable(),
  available: z.boolean(),
  reason: PluginViewUnavailableReason.nullable(), // null when available
  url: z.string(), // on the plug-in scheme; the only origin that the view may show
  generation: count(), // starts of the integration; an open view is reloaded when it moves
  canOpenInPane: z.boolean(),
});
export type PluginViewState = z.infer<typeof PluginViewState>;

/**
 * Whether an integration wants events of this type. A filter is an exact type such as "board.card_moved", or a prefix
 * such as "board.*"; without filters it wants them all.
 */
export const pluginEventMatches = (filters: readonly string[] | undefined, type: string): boolean =>
  !filters?.length ||
  filters.some((filter) => (filter.endsWith('.*') ? type.startsWith(filter.slice(0, -1)) : type === filter));
