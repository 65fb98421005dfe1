import path from 'node:path';
import type { FigmaSource } from '@halvek/shared/domain/integrations';
import type { Mission } from '@halvek/shared/domain/mission';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { IntegrationProvider } from '@halvek/shared/ipc/integrationAuth';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { Secrets } from '../../runtime/secrets.ts';
import { setFigmaOAuthLookup, setSupabaseOAuthLookup, setVercelOAuthLookup } from '../cli/integrationServers.ts';
import { notFound } from '../companion/http.ts';
import type { BridgeExtension, StackOptions } from '../companion/stack.ts';
import type { AppState } from '../state/index.ts';
import { FigmaImportService } from './figma/imports.ts';
import { figmaRoutes } from './figma/routes.ts';
import { requireSource, workspaceFor } from './figma/sources.ts';
import { figmaProvider, integrationProvider } from './oauth/providers.ts';
import { AuthRelay, type Grantee } from './oauth/relay.ts';
import { authRoutes } from './oauth/routes.ts';
import { OAuthTokenStore } from './oauth/tokenStore.ts';
import { skillReviewRoutes, type Skills, watchSkillReviews } from './skillReviewRoutes.ts';

export interface IntegrationOptions {
  state: AppState;
  folder: string;
  secrets: Secrets | null;
  skills: Skills;
  env: NodeJS.ProcessEnv;
  broadcast: Broadcast;
  listen: StackOptions['listen'];
}

const NOT_APPLICABLE = {
  remote: null,
  token: 'Token sources need no authorization — the personal access token already works from any machine.',
  desktop:
    'Desktop sources use the Figma app on the Evu machine (127.0.0.1:3845) — there is nothing to authorize remotely.',
};
const sourceGrantee = ({ id, name, mode }: FigmaSource): Grantee => ({ id, name, notApplicable: NOT_APPLICABLE[mode] });

const connectionGrantee = ({ id, name, authMode }: { id: string; name: string; authMode: string }): Grantee => ({
  id,
  name,
  notApplicable:
    authMode === 'oauth'
      ? null
      : `Connection "${name}" is in ${authMode} mode — the token already works from any machine, there is nothing to authorize.`,
});

/** What lives beside a running bridge: the granted tokens, their relays, design imports and skill reviews. */
export const createIntegrationStack = async (
  { state, folder, secrets, skills, env, broadcast, listen }: IntegrationOptions,
  { bridgePort, publishSkillReviewUpdate }: Parameters<BridgeExtension>[0],
) => {
  const [figmaTokens, connectionTokens, imports] = await Promise.all([
    OAuthTokenStore.open(path.join(folder, 'figma-oauth.json'), secrets),
    OAuthTokenStore.open(path.join(folder, 'integrations-oauth.json'), secrets),
    FigmaImportService.open(state, path.join(folder, 'figma-imports.json')),
  ]);
  setFigmaOAuthLookup(figmaTokens.get);
  setSupabaseOAuthLookup(connectionTokens.get);
  setVercelOAuthLookup(connectionTokens.get);

  const common = { env, bridgePort, notify: state.notify.bind(state) };
  const figma = new AuthRelay({
    ...common,
    provider: figmaProvider(),
    oauth: figmaTokens,
    grantee: (id) => sourceGrantee(requireSource(workspaceFor(state), id)),
    grantees: () => state.get().workspaces.flatMap(({ figmaSources }) => figmaSources.map(sourceGrantee)),
    fieldsOf: (sourceId) => ({ sourceId, mode: 'remote' as const }),
    push: (request) => broadcast('figma:auth', request),
  });
  const relayOf = (provider: IntegrationProvider) => {
    const grantees = () =>
      state.get().workspaces.flatMap((workspace) => workspace[`${provider}Connections`].map(connectionGrantee));
    return new AuthRelay({
      ...common,
      provider: integrationProvider(provider, env),
      oauth: connectionTokens,
      grantee(id) {
        const found = grantees().find((grantee) => grantee.id === id);
        if (!found) throw notFound(`${provider} connection "${id}" not found.`);
        return found;
      },
      grantees,
      fieldsOf: (connectionId) => ({ connectionId, provider }),
      push: (request) => broadcast('integration:auth', request),
    });
  };
  const relays = { figma, supabase: relayOf('supabase'), vercel: relayOf('vercel') };
  for (const relay of Object.values(relays)) relay.startRefreshLoop();

  const onMission = watchSkillReviews(publishSkillReviewUpdate);
  const stopHearing = listen('integrations', (channel, payload) => {
    if (channel === 'pane:event') imports.handlePaneEvent(payload as PaneEvent);
    if (channel === 'mission:update') onMission(payload as Mission);
  });

  return {
    relays,
    routes: [
      authRoutes(figma), // before the sources, of which none is called "auth"
      figmaRoutes(state, figmaTokens, imports),
      authRoutes(relays.supabase),
      authRoutes(relays.vercel),
      skillReviewRoutes(state, skills),
    ],
    stop: () => {
      stopHearing();
      return Promise.all([imports.saved(), ...Object.values(relays).map((relay) => relay.stopRefreshLoop())]);
    },
  };
};
