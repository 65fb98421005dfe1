/** Outside addresses that have no home beside a record of their own. */

import { FIGMA_REMOTE_MCP_URL, SUPABASE_MANAGEMENT_API, VERCEL_API } from '@halvek/shared/domain/integrations';

const VENDOR_ADDRESSES = {
  // Asked for the user's subscription quotas, each with the login that its CLI keeps.
  claudeUsage: 'https://api.anthropic.com/api/oauth/usage',
  grokBilling: 'https://cli-chat-proxy.grok.com/v1/billing?format=credits',
  cursorUsage: 'https://api2.cursor.sh/aiserver.v1.DashboardService/GetCurrentPeriodUsage',

  // Speech, the assistant's interpreter and its live conversation, with the user's own key.
  openAiSpeech: 'https://api.openai.com/v1/audio/speech',
  openAiChat: 'https://api.openai.com/v1/chat/completions',
  openAiRealtime: 'https://api.openai.com/v1/realtime',

  // The services that a workspace can be connected to.
  figmaUser: 'https://api.figma.com/v1/me',
  figmaMetadata: 'https://api.figma.com/.well-known/oauth-authorization-server',
  figmaMcp: FIGMA_REMOTE_MCP_URL,
  supabaseUser: `${SUPABASE_MANAGEMENT_API}/v1/profile`,
  supabaseProjects: `${SUPABASE_MANAGEMENT_API}/v1/projects`,
  supabaseAuthorize: `${SUPABASE_MANAGEMENT_API}/v1/oauth/authorize`,
  supabaseToken: `${SUPABASE_MANAGEMENT_API}/v1/oauth/token`,
  vercelUser: `${VERCEL_API}/v2/user`,
  vercelProjects: `${VERCEL_API}/v9/projects`,
  vercelProject: `${VERCEL_API}/v10/projects`,
  vercelAuthorize: 'https://vercel.com/oauth/authorize',
  vercelToken: `${VERCEL_API}/v2/oauth/access_token`,
};

/** `EVU_VENDOR_API` puts another host in place of all of them: a proxy, or the stand-in of the tests. */
export const vendorUrl = (name: keyof typeof VENDOR_ADDRESSES): string => {
  const { origin, pathname, search } = new URL(VENDOR_ADDRESSES[name]);
  return `${process.env.EVU_VENDOR_API || origin}${pathname}${search}`;
};

/** The claim of a Codex login that holds the account's plan. */
export const CODEX_AUTH_CLAIM = 'https://api.openai.com/auth';

// The maker's services have no built-in address. Without a configured one they count as unreachable.

const firstSet = (...values: (string | null | undefined)[]) => values.find(Boolean)?.replace(/\/+$/, '') ?? null;

/** `configured` is the address that the state keeps with its service credentials. */
export const serviceUrl = (configured: string | null): string | null =>
  firstSet(process.env.EVU_SERVICE_URL, configured);
export const relayUrl = (configured: string | null): string | null =>
  firstSet(process.env.EVU_REMOTE_API_URL, serviceUrl(configured));
export const gatewayUrl = (configured: string | null): string | null =>
  firstSet(process.env.EVU_AGENT_GATEWAY_URL, configured);
export const updateManifestUrl = (): string | null => firstSet(process.env.EVU_UPDATE_MANIFEST_URL);
export const updateFeedUrl = (): string | null => firstSet(process.env.EVU_UPDATE_FEED_URL);
/** The product's pages for people. They lie at the site that tells of new versions, unless another is named. */
export const websiteUrl = (): string | null =>
  firstSet(process.env.EVU_WEBSITE_URL, URL.parse(updateManifestUrl() ?? '')?.origin);
/** Holds the repositories of the catalogue's plug-ins, each as `<id>.git`. */
export const pluginCatalogUrl = (): string | null => firstSet(process.env.EVU_PLUGIN_CATALOG_URL);
