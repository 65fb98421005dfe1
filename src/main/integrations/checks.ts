/** Whether a connection reaches its service, and what it finds there: one request each, and no second try. */
import {
  DeployTarget,
  FIGMA_DESKTOP_MCP_URL,
  type FigmaSource,
  type FigmaTestResult,
  type IntegrationTestResult,
  type SupabaseConnection,
  type VercelConnection,
} from '@halvek/shared/domain/integrations';
import { vendorUrl } from '../common/endpoints.ts';
import { figmaOAuthOf, figmaToken, supabaseToken, vercelToken } from '../cli/integrationServers.ts';
import { listOf, objectOf, textOf } from '../common/jsonFields.ts';
import { userIn } from './userIn.ts';

const TIMEOUT_MS = 10_000;
const MCP_INITIALIZE = {
  jsonrpc: '2.0',
  id: 1,
  method: 'initialize',
  params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'evu', version: '1' } },
};

const failed = <const Code>(code: Code, message: string) => ({ ok: false, code, message, user: null });
const connected = (service: string, user: string | null, otherwise = `Connected to ${service}.`) => ({
  ok: true,
  code: 'ok' as const,
  message: user ? `Connected to ${service} as ${user}.` : otherwise,
  user,
});

const bearer = (token: string) => ({ authorization: `Bearer ${token}` });

const request = (url: string, init: Omit<RequestInit, 'headers'> & { headers?: Record<string, string> } = {}) => {
  // `fetch` would refuse it too, with the token in its words.
  if (Object.values(init.headers ?? {}).some((value) => /[^ -~]/.test(value.trim()))) {
    throw new Error('the token holds a character that no token has: paste it again');
  }
  return fetch(url, { ...init, signal: AbortSignal.timeout(TIMEOUT_MS) });
};

const unreached = (error: unknown, words: (description: string) => string) => {
  const { name, message, cause } = error as Error;
  const code = textOf(objectOf(cause).code);
  const isLate = name === 'TimeoutError' || name === 'AbortError';
  return failed(isLate ? 'timeout' : 'unreachable', words(code ? `${message} [${code}]` : message));
};

interface Check {
  init: Parameters<typeof request>[1];
  rejected: (status: number) => string;
  error: (status: number) => string;
  accepted: (response: Response) => ReturnType<typeof connected> | Promise<ReturnType<typeof connected>>;
}

const check = async (url: string, { init, rejected, error, accepted }: Check) => {
  try {
    const response = await request(url, init);
    const { ok, status } = response;
    if (status === 401 || status === 403) return failed('rejected', rejected(status));
    return ok ? await accepted(response) : failed('error', error(status));
  } catch (failure) {
    return unreached(failure, (why) => `Could not reach ${new URL(url).hostname}: ${why}`);
  }
};

const wordsOf = (api: string) => ({
  rejected: (status: number) => `${api} refused the token (HTTP ${status}).`,
  error: (status: number) => `${api} answered HTTP ${status}.`,
});

const FIGMA_CHECKS: Record<FigmaSource['mode'], (source: FigmaSource) => Promise<FigmaTestResult>> = {
  async token(source) {
    const token = figmaToken(source);
    if (!token) {
      return failed(
        'no_token',
        'No Figma personal access token: set one here or export FIGMA_API_KEY in the environment.',
      );
    }
    return check(vendorUrl('figmaUser'), {
      init: { headers: { 'X-Figma-Token': token } },
      rejected: () => 'Figma API refused the token (token rejected).',
      error: (status) => `Figma API refused the token (HTTP ${status}).`,
      accepted: async (response) => connected('Figma', userIn.figma(await response.json())),
    });
  },
  async remote(source) {
    const granted = figmaOAuthOf(source);
    if (!granted?.accessToken) {
      const message =
        'Remote Figma MCP not authorized yet — start the authorization (it can be completed from any machine).';
      return failed('remote_oauth', message);
    }
    const headers = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
    return check(vendorUrl('figmaMcp'), {
      init: {
        method: 'POST',
        headers: { ...headers, ...bearer(granted.accessToken) },
        body: JSON.stringify(MCP_INITIALIZE),
      },
      ...wordsOf('Figma MCP'),
      rejected: () => 'Figma MCP rejected the stored authorization — authorize again.',
      accepted: () => connected('Figma', granted.user ?? null, 'Connected to Figma (remote MCP).'),
    });
  },
  desktop: () =>
    request(FIGMA_DESKTOP_MCP_URL).then(
      () => connected('Figma', null, `Figma desktop Dev Mode MCP server reachable at ${FIGMA_DESKTOP_MCP_URL}.`),
      (error: unknown) =>
        unreached(
          error,
          (why) => `Figma desktop app not running / Dev Mode MCP disabled (${FIGMA_DESKTOP_MCP_URL}: ${why}).`,
        ),
    ),
};

export const testFigmaConnection = (source: FigmaSource) => FIGMA_CHECKS[source.mode](source);

export const testSupabaseConnection = async (connection: SupabaseConnection): Promise<IntegrationTestResult> => {
  const token = supabaseToken(connection);
  if (!token) {
    return connection.authMode === 'oauth'
      ? failed(
          'oauth_required',
          'Supabase not authorized yet — complete the OAuth relay or set a personal access token.',
        )
      : failed(
          'no_token',
          'No Supabase personal access token: set one here or export SUPABASE_ACCESS_TOKEN in the environment.',
        );
  }
  return check(vendorUrl('supabaseProjects'), {
    init: { headers: bearer(token) },
    ...wordsOf('Supabase Management API'),
    accepted: () => connected('Supabase', null),
  });
};

export const testVercelConnection = async (connection: VercelConnection): Promise<IntegrationTestResult> => {
  const token = vercelToken(connection);
  if (!token) {
    return connection.authMode === 'oauth'
      ? failed('oauth_required', 'Vercel not authorized yet — complete the OAuth relay.')
      : failed('no_token', 'No Vercel access token: set one here or export VERCEL_TOKEN in the environment.');
  }
  return check(vendorUrl('vercelUser'), {
    init: { headers: bearer(token) },
    ...wordsOf('Vercel API'),
    accepted: async (response) => connected('Vercel', userIn.vercel(await response.json())),
  });
};

const list = async (api: string, what: string, url: string, token: string): Promise<unknown> => {
  const response = await request(url, { headers: bearer(token) });
  const { ok, status } = response;
  if (status === 401 || status === 403) throw new Error(`${wordsOf(api).rejected(status)} Paste a new one.`);
  if (!ok) throw new Error(`${api} answered HTTP ${status} listing ${what}.`);
  return response.json();
};

const listAtVercel = async (what: string, url: string, connection: VercelConnection) => {
  const team = connection.teamId ? `?teamId=${encodeURIComponent(connection.teamId)}` : '';
  return objectOf(await list('Vercel API', what, url + team, vercelToken(connection)));
};

export const listSupabaseProjects = async (connection: SupabaseConnection) =>
  listOf(
    await list('Supabase Management API', 'projects', vendorUrl('supabaseProjects'), supabaseToken(connection)),
  ).map(({ id, name, organization_id }) => ({
    ref: textOf(id) ?? '',
    name: textOf(name) ?? '',
    organizationId: textOf(organization_id) ?? null,
  }));

export const listVercelProjects = async (connection: VercelConnection) =>
  listOf((await listAtVercel('projects', vendorUrl('vercelProjects'), connection)).projects).map(({ id, name }) => ({
    id: textOf(id) ?? '',
    name: textOf(name) ?? '',
    teamId: connection.teamId,
  }));

/** The project's environments with the names of their variables, never the values. */
export const listVercelEnvironments = async (connection: VercelConnection, projectId: string) => {
  const url = `${vendorUrl('vercelProject')}/${encodeURIComponent(projectId)}/env`;
  const variables = listOf((await listAtVercel('environment variables', url, connection)).envs);
  return DeployTarget.options.map((target) => ({
    target,
    url: null,
    keys: variables.filter((variable) => [variable.target].flat().includes(target)).map(({ key }) => key),
  }));
};
