/** Answers for the app itself, its updates, workspaces and their connections, panes, browser panes and the board. */
import type { SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { ChannelName, Handlers, Result } from '@halvek/shared/ipc/channels/index';
import { chooseFolder } from '../../../runtime/dialogs.ts';
import { openExternal } from '../../../runtime/openExternal.ts';
import type { Window } from '../../../runtime/window.ts';
import { DomainError } from '../../domainError.ts';
import { openCliLogin } from './cliLogin.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type ConnectionsPort, type DependencyInstallerPort } from './services.ts';

type Space =
  | 'app'
  | 'update'
  | 'setup'
  | 'workspace'
  | 'figma'
  | 'supabase'
  | 'vercel'
  | 'integration'
  | 'pane'
  | 'browser'
  | 'attachment'
  | 'board';
type Names = Extract<ChannelName, `${Space}:${string}`>;

const websitePages = { download: '/download', 'release-notes': '/download/versoes' };
const providerNames = { supabase: 'Supabase', vercel: 'Vercel' };

/** The status while nothing looks for updates. */
const unknownUpdate = (): Result<'update:getStatus'> => ({
  state: 'unknown',
  currentVersion: '0.0.0',
  checkedAt: new Date().toISOString(),
});

/** A connection of this workspace: the id of another one's never reaches a service. */
const find = <T extends { id: string }>(list: readonly T[] | undefined, id: string, kind: string, owner: string): T => {
  const found = list?.find((entry) => entry.id === id);
  if (!found) throw new Error(`${kind} ${id} not found in workspace ${owner}`);
  return found;
};

export const appHandlers = ({ state, getWindow, options }: IpcContext) => {
  const { workspaces, panes, board, attachments } = state;
  const connections =
    options.connections ?? refusing<ConnectionsPort>('HANDLER_ERROR', 'Connections cannot be tried in this build.');
  const dependencies =
    options.dependencies ??
    refusing<DependencyInstallerPort>('HANDLER_ERROR', 'Nothing can be installed from within this build.');
  let claudeBilling: ReturnType<NonNullable<typeof options.detectClaudeBilling>> | undefined;

  const serviceKeys = () => {
    const { openaiApiKey, geminiApiKey } = state.getSettings();
    return { openaiApiKey, geminiApiKey };
  };
  const supabase = (workspaceId: string, id: string): SupabaseConnection =>
    find(workspaces.requireWorkspace(workspaceId).supabaseConnections, id, 'supabase connection', workspaceId);
  const vercel = (workspaceId: string, id: string): VercelConnection =>
    find(workspaces.requireWorkspace(workspaceId).vercelConnections, id, 'vercel connection', workspaceId);
  const updateStatus = () => options.updates?.getStatus() ?? unknownUpdate();

  return {
    'app:snapshot': () => state.get() as Result<'app:snapshot'>,
    'app:catalog': () => state.squads.catalog(),
    'app:detectClis': async () => {
      const clis = await (options.detectClis?.(serviceKeys()) ?? state.models.refreshClis());
      void state.models.refreshDiscoveredModels(clis, true);
      return clis;
    },
    'app:cliLogin': (input) => openCliLogin(panes, input),
    'app:claudeBilling': () =>
      (claudeBilling ??= options.detectClaudeBilling?.() ?? Promise.resolve({ mode: 'unknown' })),
    'app:subscriptionUsage': () => options.usageService?.getSnapshot() ?? [],
    'app:subscriptionUsageRefresh': () => options.usageService?.refresh() ?? [],
    'app:evuUsageSummary': async () => (await options.evuUsageSummary?.().catch(() => null)) ?? null, // the page keeps its last

    'update:getStatus': updateStatus,
    'update:check': () => options.updates?.check() ?? unknownUpdate(),
    'update:download': async () => {
      await options.appUpdater?.download();
      return updateStatus();
    },
    'update:install': () => options.appUpdater?.install() ?? { accepted: false },
    'update:openPage': async ({ page }) => {
      if (!options.website) throw new Error('The address of the website is not known in this build.');
      await openExternal(new URL(websitePages[page], options.website).href);
      return { opened: true };
    },

    'setup:detectDependencies': () => dependencies.detect(serviceKeys()),
    'setup:installDependencies': async ({ ids }) => ({
      // Only the window shows it: no other listener hears of the progress.
      results: await dependencies.installMany(ids, (progress) => getWindow()?.push('setup:progress', progress)),
    }),

    'workspace:open': ({ path }) => workspaces.openWorkspace(path),
    'workspace:pick': async () => (getWindow() && (await chooseFolder('Escolher pasta do workspace'))) ?? null,
    'workspace:inspect': ({ path }) => workspaces.inspectWorkspace(path),
    'workspace:activate': ({ workspaceId }) => workspaces.activateWorkspace(workspaceId),
    'workspace:close': ({ workspaceId }) => workspaces.closeWorkspace(workspaceId),
    'workspace:skillReviewOffered': ({ workspaceId }) => workspaces.stampSkillReviewOffered(workspaceId),
    'workspace:setFigmaSources': ({ workspaceId, sources }) =>
      workspaces.setWorkspaceFigmaSources(workspaceId, sources),
    'workspace:setAppUrl': ({ workspaceId, appUrl }) => workspaces.setWorkspaceAppUrl(workspaceId, appUrl),

    'figma:test': ({ workspaceId, sourceId }) => {
      const { figmaSources } = workspaces.requireWorkspace(workspaceId);
      return connections.testFigma(find(figmaSources, sourceId, 'figma source', workspaceId));
    },
    'supabase:connect': ({ workspaceId, connection }) => workspaces.connectSupabase(workspaceId, connection),
    'supabase:test': ({ workspaceId, connectionId }) => connections.testSupabase(supabase(workspaceId, connectionId)),
    'supabase:disconnect': ({ workspaceId, connectionId }) => workspaces.disconnectSupabase(workspaceId, connectionId),
    'supabase:listProjects': ({ workspaceId, connectionId }) =>
      connections.listSupabaseProjects(supabase(workspaceId, connectionId)),
    'supabase:listEnvironments': ({ workspaceId, connectionId }) =>
      workspaces.supabaseProjectEnvsOf(workspaceId, supabase(workspaceId, connectionId).id),
    'vercel:connect': ({ workspaceId, connection }) => workspaces.connectVercel(workspaceId, connection),
    'vercel:test': ({ workspaceId, connectionId }) => connections.testVercel(vercel(workspaceId, connectionId)),
    'vercel:disconnect': ({ workspaceId, connectionId }) => workspaces.disconnectVercel(workspaceId, connectionId),
    'vercel:listProjects': ({ workspaceId, connectionId }) =>
      connections.listVercelProjects(vercel(workspaceId, connectionId)),
    'vercel:listEnvironments': ({ workspaceId, connectionId, projectId }) =>
      connections.listVercelEnvironments(vercel(workspaceId, connectionId), projectId),
    'integration:oauthRequest': ({ workspaceId, provider, connectionId }) => {
      const workspace = workspaces.requireWorkspace(workspaceId);
      const owned = provider === 'supabase' ? workspace.supabaseConnections : workspace.vercelConnections;
      if (!owned?.some(({ id }) => id === connectionId)) {
        const message = `${provider} connection "${connectionId}" not found in workspace "${workspaceId}".`;
        throw new DomainError('NOT_FOUND', message);
      }
      const relay = options.integrationAuthRelays?.[provider];
      if (!relay) {
        const message = `${providerNames[provider]} authorization relay is not enabled on this Evu.`;
        throw new DomainError('INTEGRATION_AUTH_UNAVAILABLE', message);
      }
      return relay.start(connectionId);
    },

    'pane:create': (input) => {
      panes.assertPaneModel(input);
      return panes.createPane(input);
    },
    'pane:close': async ({ paneId }) => ({ closed: await panes.closePane(paneId) }),
    'pane:send': async ({ paneId, prompt, attachments: files }) => ({
      accepted: await state.missions.sendUserPaneMessage(paneId, prompt, files),
    }),
    'pane:sendSecret': async ({ paneId, secret }) => ({ accepted: await panes.sendSecretToPane(paneId, secret) }),
    'pane:write': ({ paneId, data }) => {
      panes.writeToPane(paneId, data);
      return { ok: true };
    },
    'pane:interrupt': async ({ paneId }) => ({ ok: await panes.interruptPane(paneId) }),
    'pane:setEffort': ({ paneId, effort }) => panes.setPaneEffort(paneId, effort),
    'pane:scrollback': ({ paneId }) => panes.scrollbackWithEnd(paneId),
    'pane:resize': ({ paneId, cols, rows }) => {
      panes.resizePane(paneId, cols, rows);
      return { ok: true };
    },

    'browser:bounds': ({ paneId, visible, ...rect }) => {
      state.browser?.setBounds(paneId, rect, visible);
      return { ok: true }; // in any case: the layout of the page must not fail
    },
    'browser:state': ({ paneId }) => state.requireBrowser().annotateState(paneId),
    'browser:navigate': ({ paneId, url }) => state.requireBrowser().navigate(paneId, url),
    'browser:history': ({ paneId, action }) => state.requireBrowser().history(paneId, action),
    'browser:answer': async ({ paneId, questionId, accept, text }) => {
      await state.requireBrowser().answerPage(paneId, questionId, accept, text);
      return { ok: true };
    },
    'browser:annotate:setMode': ({ paneId, enabled }) => state.requireBrowser().setAnnotateMode(paneId, enabled),
    'browser:annotate:update': ({ paneId, id, comment }) =>
      state.requireBrowser().updateAnnotation(paneId, id, comment),
    'browser:annotate:remove': ({ paneId, id }) => state.requireBrowser().removeAnnotation(paneId, id),
    'browser:annotate:clear': ({ paneId }) => state.requireBrowser().clearAnnotations(paneId),
    'browser:annotate:send': ({ paneId, note, target }) =>
      workspaces.sendBrowserAnnotations(paneId, { ...(note !== undefined && { note }), target }),
    'browser:openApp': ({ workspaceId, missionId }) => workspaces.openWorkspaceApp(workspaceId, missionId ?? null),

    'attachment:pick': async ({ missionId }) => ({ files: await attachments.pickFiles(getWindow(), missionId) }),
    'attachment:saveData': ({ missionId, name, data }) => attachments.saveData(missionId, name, data),

    'board:attachment:read': ({ cardId, attachmentId }) => board.boardAttachmentRead(cardId, attachmentId),
    'board:card:answer': ({ cardId, questionId, text, attachmentIds }) =>
      board.boardCardAnswer(cardId, questionId, { text, attachmentIds }),
    'board:card:skipQuestion': ({ cardId, questionId }) => board.boardCardSkipQuestion(cardId, questionId),
    'board:card:attachFile': ({ cardId, sourcePath, title }) =>
      board.boardCardAttach(cardId, sourcePath, title, 'user'),
  } satisfies Handlers<Names, Window>;
};
