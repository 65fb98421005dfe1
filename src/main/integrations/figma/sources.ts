import { randomUUID } from 'node:crypto';
import type { FigmaMode, FigmaSource } from '@halvek/shared/domain/integrations';
import type { Workspace } from '@halvek/shared/domain/workspace';
import { figmaOAuthOf, figmaToken } from '../../cli/integrationServers.ts';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import { requireRecord } from '../../companion/http.ts';
import type { AppState } from '../../state/index.ts';
import type { OAuthTokenStore } from '../oauth/tokenStore.ts';

type State = Pick<AppState, 'get' | 'workspaces'>;

const DEFAULT_LABELS = { token: 'Figma (token)', desktop: 'Figma Desktop', remote: 'Figma Remote' };

interface SourceInput {
  kind: FigmaMode;
  id?: string | undefined;
  label?: string | undefined;
  personalAccessToken?: string | undefined;
}

/** The only form in which a source leaves the app: it says whether there is a token, never which. */
export const sourceDto = (source: FigmaSource) => {
  const granted = figmaOAuthOf(source);
  const authorized = Boolean(granted?.accessToken);
  const configured = { token: figmaToken(source) !== '', remote: authorized, desktop: true }[source.mode];
  return {
    id: source.id,
    kind: source.mode,
    label: source.name,
    configured,
    authorized,
    authorizedAs: granted?.user ?? null,
  };
};

export const requireSource = ({ figmaSources }: Workspace, id: string, where = ' in this workspace'): FigmaSource => {
  const source = figmaSources.find((candidate) => candidate.id === id);
  if (!source) throw new SaasBridgeError(404, 'FIGMA_SOURCE_NOT_FOUND', `Figma source "${id}" does not exist${where}.`);
  return source;
};

/** The mission's workspace, else the active one. */
export const workspaceFor = (state: State, missionId?: string | null): Workspace => {
  const { missions, activeWorkspaceId } = state.get();
  const id = missionId ? requireRecord('Mission', missions, missionId).workspaceId : activeWorkspaceId;
  const workspace = id && state.workspaces.findWorkspace(id);
  if (!workspace) throw new SaasBridgeError(409, 'NO_WORKSPACE', 'There is no active workspace.');
  return workspace;
};

export const saveSource = async (state: State, oauth: OAuthTokenStore, workspace: Workspace, input: SourceInput) => {
  const previous = input.id ? requireSource(workspace, input.id, '') : undefined;
  const source: FigmaSource = {
    id: randomUUID(),
    fileUrls: [],
    notes: '',
    ...previous,
    name: input.label?.trim() || previous?.name || DEFAULT_LABELS[input.kind],
    mode: input.kind,
    personalAccessToken: input.personalAccessToken ?? previous?.personalAccessToken ?? '',
  };
  const { figmaSources } = workspace;
  const sources = previous ? figmaSources.map((old) => (old === previous ? source : old)) : [...figmaSources, source];
  state.workspaces.setWorkspaceFigmaSources(workspace.id, sources);
  if (previous?.mode === 'remote' && source.mode !== 'remote') await oauth.delete(source.id);
  return source;
};

export const deleteSource = (state: State, oauth: OAuthTokenStore, workspace: Workspace, id: string) => {
  const source = requireSource(workspace, id, '');
  state.workspaces.setWorkspaceFigmaSources(
    workspace.id,
    workspace.figmaSources.filter((other) => other !== source),
  );
  return oauth.delete(id);
};
