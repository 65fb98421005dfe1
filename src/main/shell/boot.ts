import path from 'node:path';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { onResume } from '../../runtime/onResume.ts';
import { openSecrets } from '../../runtime/secrets.ts';
import { BrowserPaneService } from '../browser/service.ts';
import { detectClis } from '../cli/detect.ts';
import { websiteUrl } from '../cli/endpoints.ts';
import { detectEvuAgentHarness } from '../cli/evuAgent.ts';
import { EvuKeychain } from '../cli/evuKeychain.ts';
import { sweepStaleConfigDirs } from '../cli/homes/privateHome.ts';
import { DependencyInstaller } from '../cli/install.ts';
import { resolveFigmaMcp, resolveSupabaseMcp, resolveVercelMcp } from '../cli/integrationServers.ts';
import { discoverModels } from '../cli/models.ts';
import { detectClaudeBilling } from '../cli/usage/claudeBilling.ts';
import { SubscriptionUsageService } from '../cli/usage/service.ts';
import { ClaudeCodeMaestro } from '../maestro/backends/claudeCode.ts';
import { MissionChatService } from '../maestro/chat.ts';
import { EvidenceWatcher } from '../maestro/evidence.ts';
import { createMaestroRegistry } from '../maestro/registry.ts';
import { buildToolCatalog } from '../mcp/catalog.ts';
import { McpBridge } from '../mcp/bridge.ts';
import { HalvekPaneService, MaestroPaneService } from '../panes/echo.ts';
import { MockPaneService } from '../panes/mock/mock.ts';
import { PaneRouter } from '../panes/router.ts';
import { PtyPaneService } from '../panes/terminal.ts';
import { AppState } from '../state/index.ts';
import { createSqliteRepository } from '../state/repository/index.ts';
import { takeAccessKey } from '../state/settings/credentials.ts';
import { createBroadcast } from './broadcast.ts';
import type { Identity } from './identity.ts';
import { registerIpc, type AnswerRequest } from './ipc/registry.ts';
import { watchMemory } from './memory/watchMemory.ts';
import { OutputBrake } from './outputBrake.ts';
import type { Refs } from './refs.ts';
import { hydrateShellPath } from './shellPath.ts';
import { createUpdates } from './updates/createUpdates.ts';
import { WindowPushes } from './windowPushes.ts';
import { shareAgentLogin } from './wiring/agentLogin.ts';
import { createImages } from './wiring/images.ts';
import { createPaneHooks } from './wiring/paneHooks.ts';
import { startTelemetry, withPageReports } from './wiring/telemetry.ts';

export interface BootOptions {
  identity: Identity;
  refs: Refs;
  /** Settles when our PATH holds what the user's shell adds to it. */
  ownPath: Promise<void>;
  env: NodeJS.ProcessEnv;
  /** The ordered end of all services, for an update. */
  shutdown: () => Promise<void>;
}

export interface Booted {
  state: AppState;
  broadcast: Broadcast;
  pushes: WindowPushes;
  answer: AnswerRequest;
}

/** Makes every service once, in an order in which each finds those that it needs. The window comes last, elsewhere. */
export const boot = async ({ identity, refs, ownPath, env, shutdown }: BootOptions): Promise<Booted> => {
  const folder = identity.userData;
  const pushes = new WindowPushes((channel, payload) => {
    const taken = channel === 'pane:event' ? brake.sent(payload as PaneEvent) : undefined;
    if (refs.win && !refs.win.closed) refs.win.push(channel, payload, taken);
    else taken?.();
  });
  const broadcast = createBroadcast(refs, pushes);

  void sweepStaleConfigDirs().catch((error) => console.warn('[cli-config] stale-dir sweep failed:', error));
  const secrets = await openSecrets(folder, identity.name).catch((error) => {
    console.error('[secrets] the keyring does not answer; saved keys stay closed this time:', error);
    return null;
  });
  const repository = createSqliteRepository({ folder, secrets, accessKey: takeAccessKey(env) });
  const snapshot = await repository.load();

  // Not through the references: a pane that the shutdown closes still tells what its last turn has cost.
  const sink = (event: PaneEvent) => state.panes.onPaneEvent(event);

  const keychain = new EvuKeychain(`${folder}/evu-agent-key.enc`, secrets, console.warn);
  const hooks = createPaneHooks({
    state: () => refs.state,
    bridge: () => refs.mcpBridge,
    keychain,
    evuHarness: () => detectEvuAgentHarness({ packaged: identity.packaged, resourcesPath: identity.resources }),
  });
  const terminal = new PtyPaneService(sink, {
    onSession: (paneId, sessionId) => state.restart.stampPaneSession(paneId, sessionId),
    mcpConfig: hooks.paneMcpConfig,
    extraEnv: hooks.paneExtraEnv,
    evuHarness: hooks.evuHarness,
    evuCredentials: hooks.evuCredentials,
  });
  const brake = new OutputBrake(terminal);
  const maestroPanes = new MaestroPaneService(sink);
  const browserPanes = new BrowserPaneService(sink, () => refs.win, {
    annotationsDir: `${folder}/browser-annotations`,
    onAnnotateState: (page) => broadcast('browser:annotate:state', page),
  });
  refs.browserPanes = browserPanes;
  const router = new PaneRouter({
    terminal,
    mock: new MockPaneService(sink),
    maestro: maestroPanes,
    browser: browserPanes,
    halvek: new HalvekPaneService(sink),
  });
  const state: AppState = new AppState({
    snapshot,
    panes: router,
    repo: repository,
    broadcast,
    folders: {
      boardAttachments: `${folder}/board-attachments`,
      attachments: `${folder}/attachments`,
      plugins: `${folder}/plugins`,
    },
  });
  refs.state = state;
  state.attachBrowser(browserPanes);
  await shareAgentLogin({ identity, keychain, accessKey: state.serviceCredentials().key, login: hooks.evuCredentials });

  const memoryGovernor = watchMemory({ refs, broadcast, panes: router, env });

  const telemetry = startTelemetry(state, identity, env);
  const images = createImages(state, folder);
  refs.imageService = images;

  await ownPath; // from here on, programs of the user are started
  const bridge = new McpBridge(
    {
      get: () => state.get(),
      announceVoice: (missionId, text, level) => state.announceVoice(missionId, text, level),
      noteMissionActivity: (caller) => state.inbox.noteMissionActivity(caller),
    },
    {
      tools: () =>
        buildToolCatalog(state, {
          memoryGovernor: () => memoryGovernor,
          images: () => images,
          browserPanes: () => browserPanes,
        }),
      relay: path.join(identity.root, 'dist/mcp-relay/main.js'),
    },
  );
  await bridge.start();
  state.integrationMcp = { resolveFigmaMcp, resolveSupabaseMcp, resolveVercelMcp };
  // All that finds CLIs is attached before the orchestration, which looks for them at once.
  state.attachCliDetector(detectClis);
  state.attachEvuProbe(hooks.evuCliProbe);
  state.attachModelDiscovery((clis) => discoverModels(clis));
  state.attachOrchestration(createMaestroRegistry(new ClaudeCodeMaestro()), bridge, maestroPanes, identity.locale);
  refs.mcpBridge = bridge;
  refs.evidenceWatcher = new EvidenceWatcher({
    snapshot: () => state.get(),
    attach: (...file) => state.board.boardCardAttach(...file),
    note: (cardId, note, actor) => state.board.boardCardUpdate(cardId, { note }, actor),
  });
  refs.evidenceWatcher.sync();
  const missionChat = new MissionChatService(state);
  refs.missionChat = missionChat;
  state.attachMaestroSay((missionId, text) => missionChat.appendMaestroSay(missionId, text));

  const usageService = new SubscriptionUsageService({
    onChanged: (usage) => broadcast('subscriptionUsage:changed', usage),
  });
  refs.usageService = usageService;
  usageService.start();
  state.attachUsageService(() => refs.usageService?.getSnapshot() ?? []);
  onResume(() => void refs.usageService?.refreshAuto());

  const { updates, appUpdater } = await createUpdates({ identity, env, broadcast, shutdown });
  refs.updateCheck = updates;

  void hooks.refreshModelWindows();
  const answer = registerIpc(state, () => (refs.win?.closed === false ? refs.win : null), {
    detectClis,
    detectClaudeBilling,
    usageService,
    evuUsageSummary: hooks.evuUsageSummary,
    updates,
    appUpdater,
    website: websiteUrl(),
    images: () => images,
    applyTelemetryConsent: (consent) => telemetry.apply(consent),
    dependencies: new DependencyInstaller({ refreshPath: hydrateShellPath }),
  });
  return { state, broadcast, pushes, answer: withPageReports(telemetry, answer) };
};
