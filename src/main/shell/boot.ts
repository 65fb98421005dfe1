import { existsSync } from 'node:fs';
import path from 'node:path';
import type { ChannelName } from '@halvek/shared/ipc/channels/index';
import { removeOldScratch } from '../../runtime/scratchFolder.ts';
import { keyFileIn, openSecrets } from '../../runtime/secrets.ts';
import { detectEvuAgentHarness } from '../cli/evuAgent.ts';
import { shareAgentLogin } from '../cli/evuAgentLogin.ts';
import { EvuKeychain } from '../cli/evuKeychain.ts';
import { sweepStaleConfigDirs } from '../cli/homes/privateHome.ts';
import { turnsEnded } from '../common/inTurn.ts';
import type { McpBridge } from '../mcp/bridge.ts';
import { buildToolCatalog } from '../mcp/catalog.ts';
import { imageTools } from '../mcp/tools/images.ts';
import { stateHandlers } from '../state/handlers.ts';
import { AppState } from '../state/index.ts';
import { openRepository } from '../state/repository/index.ts';
import { STATE_FILE } from '../state/repository/schema.ts';
import { takeAccessKey } from '../state/settings/credentials.ts';
import { settingsHandlers } from '../state/settings/handlers.ts';
import { withPageReports } from '../telemetry/pageReports.ts';
import { createBroadcast } from './broadcast.ts';
import type { Desktop } from './desktop.ts';
import type { Identity } from './identity.ts';
import { type AnswerRequest, answerWith } from './ipc/registry.ts';
import type { MainWindow } from './mainWindow.ts';
import type { Stops } from './shutdown.ts';
import { say } from './texts.ts';
import { wireAssistant } from './wiring/assistant.ts';
import { wireBots } from './wiring/bots.ts';
import { wireClis } from './wiring/clis.ts';
import { takeBridgeToken, wireCompanion } from './wiring/companion.ts';
import { wireContextEngine } from './wiring/contextEngine.ts';
import { wireDecisions } from './wiring/decisions.ts';
import { wireDesktopControl } from './wiring/desktopControl.ts';
import { wireEvolution } from './wiring/evolution.ts';
import { wireImages } from './wiring/images.ts';
import { wireIntegrations } from './wiring/integrations.ts';
import { wireMachineMemory } from './wiring/machineMemory.ts';
import { wireMissions } from './wiring/missions.ts';
import { createPaneHooks } from './wiring/paneHooks.ts';
import { wirePanes } from './wiring/panes.ts';
import { wirePlugins } from './wiring/plugins.ts';
import { wireSchedules } from './wiring/schedules.ts';
import { wirePhone } from './wiring/phone.ts';
import { wireSkills } from './wiring/skills.ts';
import { wireTeach } from './wiring/teach.ts';
import { wireTelemetry } from './wiring/telemetry.ts';
import { wireTools } from './wiring/tools.ts';
import { wireUpdates } from './wiring/updates.ts';
import { wireUsage } from './wiring/usage.ts';
import { wireVoice } from './wiring/voice.ts';
import { wireWeb } from './wiring/web.ts';

interface BootOptions {
  identity: Identity;
  /** Absent where the services run without a browser. */
  desktop?: Desktop;
  mainWindow: MainWindow;
  stops: Stops;
  /** Settles when our PATH holds what the user's shell adds to it, with the PATH of the user's own terminals. */
  ownPath: Promise<string>;
  env: NodeJS.ProcessEnv;
  /** The ordered end of all services, for an update. */
  shutdown: () => Promise<void>;
}

/** What the first screen asks for. All else may start programs of the person's, and waits for our PATH to be whole. */
const FIRST_SCREEN: ReadonlySet<string> = new Set<ChannelName>([
  'app:snapshot',
  'app:catalog',
  'app:claudeBilling',
  'bots:activeRuns',
  'update:getStatus',
]);

/**
 * Makes every service once, in an order in which each finds those that it needs; one that is made later is reached by a
 * function. The window opens meanwhile, and its requests wait for the end of this.
 */
export const boot = async ({ identity, desktop, mainWindow, stops, ownPath, env, shutdown }: BootOptions) => {
  const folder = identity.userData;
  const getWindow = mainWindow.get;
  const { broadcast, listen } = createBroadcast();

  void sweepStaleConfigDirs().catch((error) => console.warn('[cli-config] stale-dir sweep failed:', error));
  void removeOldScratch().catch((error) => console.warn('[scratch] old folders stay:', error));
  const isNew = !existsSync(path.join(folder, STATE_FILE));
  const secrets = await openSecrets(folder, identity.name, { isNew }).catch((error) => {
    console.error('[secrets] the keyring gives out no key; saved secrets stay closed this time:', error);
    return null;
  });
  const bridgeToken = takeBridgeToken(env);
  const { repository, snapshot } = await openRepository({ folder, secrets, accessKey: takeAccessKey(env) });

  const keychain = new EvuKeychain(`${folder}/evu-agent-key.enc`, secrets, console.warn);
  const hooks = createPaneHooks({
    state: () => state,
    bridge: () => bridge,
    keychain,
    evuHarness: () => detectEvuAgentHarness({ packaged: identity.packaged, resourcesPath: identity.resources }),
  });
  const panes = wirePanes({ state: () => state, hooks, folder, desktop, mainWindow, broadcast, listen });
  const state: AppState = new AppState({
    snapshot,
    panes: panes.router,
    repo: repository,
    broadcast,
    onMark: (list, id) => mainWindow.last?.rowChanged(list, id),
    folders: {
      boardAttachments: `${folder}/board-attachments`,
      attachments: `${folder}/attachments`,
    },
  });
  stops.state = () => state.shutdown();
  state.attachBrowser(panes.browser);
  await shareAgentLogin({ identity, keychain, accessKey: state.serviceCredentials().key, login: hooks.evuCredentials });

  const context = await wireContextEngine({
    state,
    folder,
    broadcast,
    imageModels: () => images.service.capableModels(),
  });
  stops.context = context.stop;

  const evolution = await wireEvolution({ state, db: repository.db, folder, env });
  stops.evolution = evolution.stop;

  const memory = wireMachineMemory({ state, broadcast, panes: panes.router, env });
  stops.machineMemory = () => memory.monitor?.dispose();

  const telemetry = wireTelemetry(state, identity, env);

  const skills = await wireSkills(state, identity.resources, getWindow);

  const images = wireImages({ state, folder, getWindow });
  stops.images = images.stop;

  const decisions = wireDecisions({
    state,
    packaged: identity.packaged,
    env,
    store: () => context.engine?.store ?? null,
  });
  stops.decisions = decisions.stop;

  const web = wireWeb({
    state,
    panes: panes.browser,
    desktop,
    mainWindow,
    bridge: () => bridge,
    liveTurn: (botId) => bots.liveTurn(botId),
    hasDecisions: decisions.hasService,
    leaveAccount: (accountId) => teach.leaveAccount(accountId),
  });
  stops.web = web.stop;

  const teach: ReturnType<typeof wireTeach> = wireTeach({
    state,
    folder,
    store: skills.store,
    desktop,
    web: web.service,
    liveTurn: (botId) => bots.liveTurn(botId),
    env,
  });
  stops.teach = teach.stop;

  const bots: ReturnType<typeof wireBots> = wireBots({
    state,
    bridge: () => bridge,
    files: images.service,
    env,
    seams: {
      ...web.seams,
      ...teach.seams,
      news: (turn) => [...(web.seams.news?.(turn) ?? []), ...schedules.seams.news(turn)],
      turnHooks: (conversationId) => schedules.seams.turnHooks(conversationId),
      afterBotDeleted: (removed) => schedules.seams.afterBotDeleted(removed),
      desktopServer: (bot) => desktopControl.desktopServer(bot),
      skillPath: (skillId) => skills.store.pathOf(skillId),
    },
  });
  stops.bots = bots.stop;

  const schedules: ReturnType<typeof wireSchedules> = wireSchedules(state, bots);
  stops.schedules = schedules.stop;

  const desktopControl: ReturnType<typeof wireDesktopControl> = wireDesktopControl({
    state,
    liveTurn: bots.liveTurn,
    bridge: () => bridge,
    hasDecisions: decisions.hasService,
    getWindow,
    broadcast,
    env,
    dataFolder: folder,
  });
  stops.desktopControl = desktopControl.stop;

  const voice = wireVoice(state, getWindow);

  const assistant = wireAssistant({ state, panes: panes.halvek, bridge: () => bridge, broadcast, listen, mainWindow });
  stops.assistant = assistant.stop;

  const bridge: McpBridge = wireTools(state, identity.root, () =>
    buildToolCatalog(
      state,
      {
        ...context.toolServices,
        memoryGovernor: () => memory.governor,
        ...decisions.toolServices,
        images: () => images.service,
        botImages: bots.imageHost,
        evolution: () => evolution.profiles,
        browserPanes: () => panes.browser,
        browserPilot: web.browserPilot,
        desktop: desktopControl.service,
        halvek: () => assistant.commands,
        skills: skills.store,
        skillInstaller: skills.installer,
        runningServices: () => companion.runningServices(),
      },
      [
        // in the order in which agents see them
        assistant.tools,
        bots.tools,
        schedules.tools,
        teach.tools,
        web.tools,
        imageTools,
        evolution.tools,
        desktopControl.tools,
      ],
    ).map(bots.notingSteps),
  );
  stops.tools = () => bridge.stop(state.shutdown()).then(turnsEnded); // a merge that is cancelled by this tidies up

  const clis = wireClis({
    state,
    folder,
    ownPath,
    evuProbe: hooks.evuCliProbe,
    mainWindow,
  });
  stops.clis = clis.stop;

  const usage = wireUsage({
    broadcast,
    mainWindow,
    evuSummary: hooks.evuUsageSummary,
    openaiApiKey: () => state.getSettings().openaiApiKey,
    listen,
  });
  stops.usage = usage.stop;

  const missions = wireMissions({
    state,
    bridge,
    maestroPanes: panes.maestro,
    subscriptionUsage: usage.readings,
    locale: identity.locale,
    listen,
  });
  stops.evidence = missions.stop;

  const integrations = wireIntegrations({ state, folder, secrets, skills, env, broadcast, listen });

  const { chat } = missions;
  const companion = wireCompanion({
    state,
    chat,
    listen,
    env,
    token: bridgeToken,
    version: identity.version,
    extension: integrations.extension,
    browser: panes.browser,
    listWindows: desktopControl.listWindows,
    getWindow,
  });
  stops.companion = companion.stop;
  /** Never rejects. From then on, programs of the user are started. */
  const ready = ownPath.then(companion.start);
  const phone = wirePhone({
    state,
    chat,
    secrets,
    listen,
    identity,
    mainWindow,
    env,
    transcribe: voice.transcribe,
  });
  stops.phone = phone.stop;

  const plugins = wirePlugins({ state, identity, broadcast, getWindow, bridges: companion.access });
  stops.plugins = plugins.stop;

  const updates = await wireUpdates({ identity, env, broadcast, shutdown });
  stops.updates = updates.stop;

  await bridge.start(); // every capability has brought its tools
  void hooks.refreshModelWindows();

  const answerAll = answerWith({
    ...stateHandlers(state, getWindow),
    ...settingsHandlers(state, (consent) => void telemetry.apply(consent), usage.languageChosen),
    ...panes.handlers,
    ...context.handlers,
    ...skills.handlers,
    ...plugins.handlers,
    ...integrations.handlers,
    'app:startProblems': () => [
      ...(secrets ? [] : [say('noKey', { file: keyFileIn(folder) })]),
      ...repository.problems(),
      ...companion.problems(),
    ],
    ...images.handlers,
    ...bots.handlers,
    ...schedules.handlers,
    ...web.handlers,
    ...teach.handlers,
    ...decisions.handlers,
    ...evolution.handlers,
    ...clis.handlers,
    ...voice.handlers,
    ...assistant.handlers,
    ...usage.handlers,
    ...phone.handlers,
    ...updates.handlers,
  });
  const answer: AnswerRequest = async (window, channel, input) => {
    if (!FIRST_SCREEN.has(channel)) await ready;
    return state.durably(() => answerAll(window, channel, input));
  };

  /** What runs by itself begins once the person has something to look at, and all is `ready`. */
  const afterWindow = async () => {
    clis.start();
    usage.start();
    updates.start();
    schedules.start();
    plugins.start();
    context.start();
    void phone.start();
    void missions.start();
    await state.restart.restorePanes();
  };
  return {
    state,
    missionChat: missions.chat,
    broadcast,
    listen,
    pushes: panes.pushes,
    answer: withPageReports(telemetry, answer),
    ready,
    afterWindow,
  };
};
