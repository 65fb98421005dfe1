/**
 * Figma, Supabase and Vercel on loopback, for `EVU_VENDOR_API`: a real authorization server that consents at once, and
 * APIs that take only its tokens and personal ones.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import Provider from 'oidc-provider';

/** Taken like every token that begins so. */
export const PERSONAL_TOKEN = 'personal-token';
const SCOPES = ['mcp:connect', 'all'];

const API: Record<string, unknown> = {
  '/mcp': {},
  '/v1/me': { handle: '<ana>' },
  '/v1/profile': { username: '', primary_email: 'ana@example.com' },
  '/v1/projects': [{ id: 'kqzvjx', name: 'shop', organization_id: 'org' }],
  '/v2/user': { user: { username: 'ana' } },
  '/v9/projects?teamId=t1': { projects: [{ id: 'a/b', name: 'shop-web' }] },
  '/v10/projects/a%2Fb/env?teamId=t1': { envs: [{ key: 'URL', value: 'secret', target: ['production', 'preview'] }] },
};

export const startProviders = async () => {
  const server = createServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const origin = `http://127.0.0.1:${port}`;
  const { warn } = console;
  console.warn = () => {}; // that it keeps all in memory, and signs with known keys
  const oidc = new Provider(origin, {
    scopes: [...SCOPES, 'offline_access'],
    features: {
      devInteractions: { enabled: false },
      registration: { enabled: true },
      resourceIndicators: {
        defaultResource: (_context, _client, granted) => granted?.[0] ?? `${origin}/`,
        useGrantedResource: () => true,
        getResourceServerInfo: () => ({ scope: SCOPES.join(' '), accessTokenFormat: 'opaque' }),
      },
    },
    ttl: { AccessToken: 600, Grant: 3600, Interaction: 600, RefreshToken: 3600, Session: 600 },
    findAccount: (_context, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    issueRefreshToken: () => true,
    expiresWithSession: () => false,
  });
  console.warn = warn;
  const serveOidc = oidc.callback();

  const providers = {
    origin,
    env: {
      EVU_VENDOR_API: origin,
      EVU_SUPABASE_OAUTH_METADATA_URL: `${origin}/.well-known/oauth-authorization-server`,
    },
    /** The names under which clients have registered. */
    clients: [] as string[],
    tokenRequests: 0,
    /** The token endpoint answers only after this. */
    hold: Promise.resolve(),
    isValid: async (token: string) => token.startsWith(PERSONAL_TOKEN) || Boolean(await oidc.AccessToken.find(token)),
    /** Opens the link as a browser would, and gives the address to which the provider sends it back. */
    consent: async (link: string): Promise<string> => {
      const cookies = new Map<string, string>();
      while (link.startsWith(origin)) {
        const response = await fetch(link, {
          redirect: 'manual',
          headers: { cookie: [...cookies.values()].join('; ') },
        });
        for (const cookie of response.headers.getSetCookie()) cookies.set(cookie.split('=')[0]!, cookie.split(';')[0]!);
        if (!response.headers.has('location')) throw new Error(await response.text());
        link = new URL(response.headers.get('location')!, origin).href;
      }
      return link;
    },
    stop: () => server.close().closeAllConnections(),
    restart: () => void server.listen(port, '127.0.0.1'),
  };
  oidc.on('registration_create.success', (_context, client) => providers.clients.push(client.clientName!));

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { url = '', headers } = request;
    if (url in API) {
      const token = headers.authorization?.replace('Bearer ', '') ?? String(headers['x-figma-token']);
      return response.writeHead((await providers.isValid(token)) ? 200 : 401).end(JSON.stringify(API[url]));
    }
    if (url.startsWith('/interaction/')) {
      const { params } = await oidc.interactionDetails(request, response);
      const grant = new oidc.Grant({ accountId: 'ana', clientId: params.client_id as string });
      grant.addOIDCScope(params.scope as string);
      grant.addResourceScope(params.resource as string, params.scope as string);
      return oidc.interactionFinished(request, response, {
        login: { accountId: 'ana' },
        consent: { grantId: await grant.save() },
      });
    }
    if (url === '/token') {
      providers.tokenRequests++;
      await providers.hold;
    }
    return serveOidc(request, response);
  };
  server.on('request', (request, response) => void answer(request, response));
  return providers;
};
