/** The design sources and the Supabase and Vercel connections of a workspace. */
import { z } from 'zod';
import { epochMs } from '../schema.ts';
import { parseTypedUrl } from '../values.ts';

export const FIGMA_DESKTOP_MCP_URL = 'http://127.0.0.1:3845/mcp';
export const FIGMA_REMOTE_MCP_URL = 'https://mcp.figma.com/mcp';
export const VERCEL_REMOTE_MCP_URL = 'https://mcp.vercel.com';
export const SUPABASE_MANAGEMENT_API = 'https://api.supabase.com';
export const VERCEL_API = 'https://api.vercel.com';
export const SUPABASE_MCP_PACKAGE = '@supabase/mcp-server-supabase';

export const FigmaMode = z.enum([
  'token', // a local server with a personal access token
  'desktop', // the server of Figma's desktop app
  'remote', // Figma's own server, authorised by the user
]);
export type FigmaMode = z.infer<typeof FigmaMode>;

export const FigmaAuthStatus = z.enum(['pending', 'completed', 'expired', 'failed']);
export type FigmaAuthStatus = z.infer<typeof FigmaAuthStatus>;

export const SupabaseAuthMode = z.enum(['pat', 'oauth']);
export type SupabaseAuthMode = z.infer<typeof SupabaseAuthMode>;

export const VercelAuthMode = z.enum(['token', 'oauth']);
export type VercelAuthMode = z.infer<typeof VercelAuthMode>;

export const DeployTarget = z.enum(['production', 'preview', 'development']);
export type DeployTarget = z.infer<typeof DeployTarget>;

export const FigmaTestCode = z.enum([
  'ok',
  'no_token',
  'rejected', // the service refused the credentials
  'unreachable',
  'timeout',
  'remote_oauth', // not authorised yet
  'error',
]);
export type FigmaTestCode = z.infer<typeof FigmaTestCode>;

export const IntegrationTestCode = z.enum([
  'ok',
  'no_token',
  'rejected', // the service refused the credentials
  'unreachable',
  'timeout',
  'oauth_required', // not authorised yet
  'error',
]);
export type IntegrationTestCode = z.infer<typeof IntegrationTestCode>;

export const FigmaSource = z.object({
  id: z.string(),
  name: z.string(),
  mode: FigmaMode,
  personalAccessToken: z.string(), // empty: the variable FIGMA_API_KEY
  fileUrls: z.array(z.string()),
  notes: z.string(), // for the agents
});
export type FigmaSource = z.infer<typeof FigmaSource>;

/** What an authorisation server granted; it stays in the main process. */
export const IntegrationOAuthToken = z.object({
  accessToken: z.string(),
  refreshToken: z.string().nullable(),
  expiresAt: epochMs().nullable(),
  clientId: z.string(), // registered for this `redirectUri`
  clientSecret: z.string().nullable(),
  redirectUri: z.string(),
  scope: z.string(),
  user: z.string().nullable(),
  authorizedAt: epochMs(),
});
export type IntegrationOAuthToken = z.infer<typeof IntegrationOAuthToken>;

/** An authorisation of a remote Figma source that the user carries out, or has. */
export const FigmaAuthRequest = z.object({
  id: z.string(),
  sourceId: z.string(),
  mode: FigmaMode,
  authorizeUrl: z.string(),
  state: z.string(), // comes back with the redirect and proves that it is ours
  status: FigmaAuthStatus,
  createdAt: epochMs(),
  expiresAt: epochMs(),
  redirectUri: z.string(), // a user on another machine may have to copy it
  evuHost: z.string(),
  message: z.string(),
  user: z.string().nullable(),
});
export type FigmaAuthRequest = z.infer<typeof FigmaAuthRequest>;

export const FigmaTestResult = z.object({
  ok: z.boolean(),
  code: FigmaTestCode,
  message: z.string(),
  user: z.string().nullable(), // whose credentials they are
});
export type FigmaTestResult = z.infer<typeof FigmaTestResult>;

export const IntegrationTestResult = z.object({ ...FigmaTestResult.shape, code: IntegrationTestCode });
export type IntegrationTestResult = z.infer<typeof IntegrationTestResult>;

export const SupabaseConnection = z.object({
  id: z.string(),
  name: z.string(),
  authMode: SupabaseAuthMode,
  personalAccessToken: z.string(), // empty: the variable SUPABASE_ACCESS_TOKEN
  organizationId: z.string().nullable(),
  projectRef: z.string().nullable(), // confines the agents to one project
  readOnly: z.boolean().default(true),
  notes: z.string(),
});
export type SupabaseConnection = z.infer<typeof SupabaseConnection>;

/** Which Supabase project stands behind an environment. */
export const SupabaseProjectEnv = z.object({
  id: z.string(),
  connectionId: z.string(),
  projectRef: z.string(),
  environment: z.string(), // such as "staging"
  notes: z.string(),
});
export type SupabaseProjectEnv = z.infer<typeof SupabaseProjectEnv>;

export const VercelConnection = z.object({
  id: z.string(),
  name: z.string(),
  authMode: VercelAuthMode,
  accessToken: z.string(), // empty: the variable VERCEL_TOKEN
  teamId: z.string().nullable(),
  projectId: z.string().nullable(),
  projectName: z.string().nullable(),
  notes: z.string(),
});
export type VercelConnection = z.infer<typeof VercelConnection>;

/** "Café Déco" gives "cafe-deco"; a name without Latin letters or digits gives "". */
export const rawSlug = (name: string): string =>
  name
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

export const figmaSlug = (name: string): string => rawSlug(name) || 'source';

type Named = { id: string; name: string };

/** A server name for each entry, by id: the bare prefix for a single one, else the prefix and a slug, all different. */
const serverNames = (prefix: string, entries: readonly Named[], slugOf: (entry: Named) => string) => {
  if (entries.length === 1) return new Map([[entries[0]!.id, prefix]]);
  const names = new Map<string, string>();
  const given = new Set<string>();
  for (const entry of entries) {
    const base = `${prefix}-${slugOf(entry)}`;
    let name = base;
    for (let n = 2; given.has(name); n++) name = `${base}-${n}`;
    given.add(name);
    names.set(entry.id, name);
  }
  return names;
};

/** The tool server names of a mission's design sources, by source id. */
export const figmaServerNames = (sources: readonly Named[]): Map<string, string> =>
  serverNames('figma', sources, ({ id, name }) => rawSlug(name) || figmaSlug(id.slice(0, 8)));

/** The tool server names of a workspace's connections to one provider, by connection id. */
export const providerServerNames = (provider: string, connections: readonly Named[]): Map<string, string> =>
  serverNames(provider, connections, ({ id, name }) => rawSlug(name) || rawSlug(id.slice(0, 8)) || id.slice(0, 8));

export const supabaseServerNames = (connections: readonly Named[]) => providerServerNames('supabase', connections);
export const vercelServerNames = (connections: readonly Named[]) => providerServerNames('vercel', connections);

/** The file and node that a Figma link points to, or null for any other text. */
export const parseFigmaUrl = (url: string): { fileKey: string; nodeId: string | null } | null => {
  const parsed = parseTypedUrl(url, 'https');
  if (!parsed || !/^(?:.+\.)?figma\.com$/i.test(parsed.hostname)) return null;
  const fileKey = /^\/(?:file|design|proto|board)\/([\w-]+)(?:\/|$)/.exec(parsed.pathname)?.[1];
  if (!fileKey) return null;
  try {
    const nodeId = decodeURIComponent(parsed.searchParams.get('node-id') ?? '').replaceAll('-', ':');
    return { fileKey, nodeId: nodeId || null };
  } catch {
    return null; // a node that can't be read would silently stand for the whole file
  }
};
