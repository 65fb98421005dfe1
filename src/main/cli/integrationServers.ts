/** The MCP servers of the services that a project is connected to, and what a maestro's prompt tells of them. */
import type { HttpMcpServer, McpServerSpec } from '@halvek/adapters/mcp';
import {
  FIGMA_DESKTOP_MCP_URL,
  FIGMA_REMOTE_MCP_URL,
  figmaServerNames,
  type FigmaSource,
  type IntegrationOAuthToken,
  SUPABASE_MCP_PACKAGE,
  type SupabaseConnection,
  supabaseServerNames,
  VERCEL_REMOTE_MCP_URL,
  type VercelConnection,
  vercelServerNames,
} from '@halvek/shared/domain/integrations';

/** What the prompt tells of one connected Figma source. */
export type FigmaPromptEntry = { serverName: string } & Pick<FigmaSource, 'name' | 'mode' | 'fileUrls' | 'notes'>;

export type SupabasePromptEntry = { serverName: string } & Pick<
  SupabaseConnection,
  'name' | 'readOnly' | 'projectRef' | 'notes'
>;

/** `authorized` is false while an OAuth connection has no token yet. */
export type VercelPromptEntry = { serverName: string; authorized: boolean } & Pick<
  VercelConnection,
  'name' | 'authMode' | 'teamId' | 'projectId' | 'projectName' | 'notes'
>;

type Env = Readonly<Record<string, string | undefined>>;
type Granted = Pick<IntegrationOAuthToken, 'accessToken'> & Partial<Pick<IntegrationOAuthToken, 'user'>>;
type OAuthLookup = (id: string) => Granted | null | undefined;

/** Set once the stores of the granted tokens are there, and asked for each server: a new token reaches the next run. */
const lookups: { figma?: OAuthLookup; supabase?: OAuthLookup; vercel?: OAuthLookup } = {};
export const setFigmaOAuthLookup = (lookup?: OAuthLookup): void => void (lookups.figma = lookup);
export const setSupabaseOAuthLookup = (lookup?: OAuthLookup): void => void (lookups.supabase = lookup);
export const setVercelOAuthLookup = (lookup?: OAuthLookup): void => void (lookups.vercel = lookup);

const grantedToken = (provider: keyof typeof lookups, id: string) => lookups[provider]?.(id)?.accessToken ?? '';

export const figmaOAuthOf = ({ id, mode }: FigmaSource) => (mode === 'remote' && lookups.figma?.(id)) || null;

/** Without a token the agent's CLI may still run the authorisation of the server itself. */
const hostedServer = (url: string, token: string): HttpMcpServer => ({
  url,
  ...(token && { headers: { Authorization: `Bearer ${token}` } }),
});

export const figmaToken = ({ personalAccessToken }: FigmaSource, env: Env = process.env): string =>
  personalAccessToken || env.FIGMA_API_KEY || '';

export const supabaseToken = ({ id, authMode, personalAccessToken }: SupabaseConnection, env: Env = process.env) =>
  authMode === 'oauth' ? grantedToken('supabase', id) : personalAccessToken || env.SUPABASE_ACCESS_TOKEN || '';

export const vercelToken = ({ id, authMode, accessToken }: VercelConnection, env: Env = process.env) =>
  authMode === 'oauth' ? grantedToken('vercel', id) : accessToken || env.VERCEL_TOKEN || '';

export const figmaMcpServer = (source: FigmaSource, env: Env = process.env): McpServerSpec | undefined => {
  if (source.mode === 'desktop') return { url: FIGMA_DESKTOP_MCP_URL };
  if (source.mode === 'remote') return hostedServer(FIGMA_REMOTE_MCP_URL, grantedToken('figma', source.id));
  const token = figmaToken(source, env);
  if (!token) return undefined;
  return { command: 'npx', args: ['-y', 'figma-developer-mcp', '--stdio'], env: { FIGMA_API_KEY: token } };
};

export const supabaseMcpServer = (
  connection: SupabaseConnection,
  env: Env = process.env,
): McpServerSpec | undefined => {
  const token = supabaseToken(connection, env);
  if (!token) return undefined;
  const args = ['-y', `${SUPABASE_MCP_PACKAGE}@latest`];
  if (connection.readOnly) args.push('--read-only');
  if (connection.projectRef) args.push(`--project-ref=${connection.projectRef}`);
  return { command: 'npx', args, env: { SUPABASE_ACCESS_TOKEN: token } };
};

export const vercelMcpServer = (connection: VercelConnection, env: Env = process.env): HttpMcpServer | undefined => {
  const token = vercelToken(connection, env);
  return token || connection.authMode === 'oauth' ? hostedServer(VERCEL_REMOTE_MCP_URL, token) : undefined;
};

/** An item without a usable login gets no server. The names count it all the same, so they don't change with a login. */
const resolve = <Item extends { id: string }, Server extends McpServerSpec, Entry>(
  items: readonly Item[],
  names: ReadonlyMap<string, string>,
  serverOf: (item: Item) => Server | undefined,
  entryOf: (item: Item, serverName: string, server: Server) => Entry,
) => {
  const servers: Record<string, McpServerSpec> = {};
  const prompt: Entry[] = [];
  for (const item of items) {
    const server = serverOf(item);
    if (!server) continue;
    const name = names.get(item.id)!;
    servers[name] = server;
    prompt.push(entryOf(item, name, server));
  }
  return { servers, prompt };
};

export const resolveFigmaMcp = (sources: readonly FigmaSource[], env?: Env) =>
  resolve(
    sources,
    figmaServerNames(sources),
    (source) => figmaMcpServer(source, env),
    ({ name, mode, fileUrls, notes }, serverName): FigmaPromptEntry => ({ serverName, name, mode, fileUrls, notes }),
  );

export const resolveSupabaseMcp = (connections: readonly SupabaseConnection[], env?: Env) =>
  resolve(
    connections,
    supabaseServerNames(connections),
    (connection) => supabaseMcpServer(connection, env),
    ({ name, readOnly, projectRef, notes }, serverName): SupabasePromptEntry => ({
      serverName,
      name,
      readOnly,
      projectRef,
      notes,
    }),
  );

export const resolveVercelMcp = (connections: readonly VercelConnection[], env?: Env) =>
  resolve(
    connections,
    vercelServerNames(connections),
    (connection) => vercelMcpServer(connection, env),
    ({ name, authMode, teamId, projectId, projectName, notes }, serverName, server): VercelPromptEntry => ({
      serverName,
      name,
      authMode,
      authorized: server.headers !== undefined,
      teamId,
      projectId,
      projectName,
      notes,
    }),
  );
