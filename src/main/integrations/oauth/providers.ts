/** All in which the authorisations at Figma, Supabase and Vercel differ. */
import { FIGMA_REMOTE_MCP_URL, VERCEL_REMOTE_MCP_URL } from '@halvek/shared/domain/integrations';
import type { IntegrationProvider } from '@halvek/shared/ipc/integrationAuth';
import { vendorUrl } from '../../common/endpoints.ts';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';

export interface Endpoints {
  authorize: string;
  token: string;
  registration?: string | undefined;
}

export interface Client {
  clientId: string;
  clientSecret: string | null;
}

export interface Provider {
  name: 'figma' | IntegrationProvider;
  label: string;
  /** What requests call the thing that is authorised. */
  idField: 'sourceId' | 'connectionId';
  noticeField: string;
  /** The endpoints, or the address of the document that names them. */
  endpoints: Endpoints | string;
  /** Without a client, the app registers itself. */
  client: Client | null;
  scope: string;
  resource: string | null;
  userUrl: string;
  refusal(status: number, code: string, message: string): SaasBridgeError;
  /** When there is neither a client nor a place to register one. */
  noClient(): SaasBridgeError;
}

const refusalsOf = (prefix: string) => (status: number, code: string, message: string) =>
  new SaasBridgeError(status, `${prefix}_AUTH_${code}`, message);

export const figmaProvider = (): Provider => {
  const refusal = refusalsOf('FIGMA');
  return {
    name: 'figma',
    label: 'Figma',
    idField: 'sourceId',
    noticeField: 'figmaAuthId',
    endpoints: vendorUrl('figmaMetadata'),
    client: null,
    scope: 'mcp:connect',
    resource: FIGMA_REMOTE_MCP_URL,
    userUrl: vendorUrl('figmaUser'),
    refusal,
    noClient: () => refusal(502, 'UPSTREAM', 'Figma authorization server does not offer client registration.'),
  };
};

const PROVIDER_DEFAULTS = {
  supabase: { label: 'Supabase', scope: 'all', resource: null },
  vercel: { label: 'Vercel', scope: '', resource: VERCEL_REMOTE_MCP_URL },
};

export const integrationProvider = (name: IntegrationProvider, env: NodeJS.ProcessEnv): Provider => {
  const { label, scope, resource } = PROVIDER_DEFAULTS[name];
  const variable = (setting: string) => `EVU_${name.toUpperCase()}_OAUTH_${setting}`;
  const given = (setting: string) => env[variable(setting)];
  const clientId = given('CLIENT_ID');
  const refusal = refusalsOf('INTEGRATION');
  const advice = `set ${variable('CLIENT_ID')} with the client id of the OAuth app registered in the ${label} dashboard.`;
  return {
    name,
    label,
    idField: 'connectionId',
    noticeField: 'integrationAuthId',
    endpoints: given('METADATA_URL') || {
      authorize: given('AUTHORIZE_URL') || vendorUrl(`${name}Authorize`),
      token: given('TOKEN_URL') || vendorUrl(`${name}Token`),
    },
    client: clientId ? { clientId, clientSecret: given('CLIENT_SECRET') || null } : null,
    scope: given('SCOPE') ?? scope,
    resource,
    userUrl: vendorUrl(`${name}User`),
    refusal,
    noClient: () => refusal(409, 'NOT_CONFIGURED', `No OAuth client for ${label}: ${advice}`),
  };
};

export const authPath = ({ name }: Provider) => `/api/integrations/${name}/auth`;
