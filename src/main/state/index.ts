import { access } from 'node:fs/promises';
import type { MissionUsageWindow } from '@halvek/shared/domain/mission';
import type { Broadcast, Pushes } from '@halvek/shared/ipc/pushes';
import type { Settings } from '@halvek/shared/ipc/settings';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { type Locale, resolveLocale } from '@halvek/shared/texts/locale';
import { followLanguage } from '../common/sentences.ts';
import type { PaneRouter } from '../panes/router.ts';
import { createAttachments, type Attachments } from './attachments/index.ts';
import { createBoard, type Board } from './board/index.ts';
import { createBots, type Bots } from './bots/index.ts';
import { createContextFeed, type ContextFeed } from './contextFeed/index.ts';
import { createCosts, type Costs } from './costs/index.ts';
import { createEvolutionFeed, type EvolutionFeed } from './evolutionFeed/index.ts';
import { createInbox, type Inbox } from './inbox/index.ts';
import { createMaestros, type Maestros } from './maestro/index.ts';
import { createMemory, type Memory } from './memory/index.ts';
import { createMissions, type Missions } from './missions/index.ts';
import { createModels, type Models } from './models/index.ts';
import { createNotices, type Notices } from './notices/index.ts';
import { createObservers, type Observers } from './observers.ts';
import { createPanes, type Panes } from './panes/index.ts';
import { createPluginHost, type PluginHost } from './pluginHost/index.ts';
import { createMemoryRowStores } from './repository/rowStores.ts';
import { createRestart, type Restart } from './restart/index.ts';
import type { ServiceCredentials } from './settings/credentials.ts';
import { createSettingsState, type SettingsState } from './settings/index.ts';
import { createSkillReviews, type SkillReviews } from './skillReview/index.ts';
import { createSquads, type Squads } from './squads/index.ts';
import { createTasks, type Tasks } from './tasks/index.ts';
import { createWebRecords, type WebRecords } from './web/index.ts';
import type { BrowserPaneService } from '../browser/service.ts';
import { createWorkspaces, type Workspaces } from './workspaces/index.ts';
import type { StateFolders, WholeContext } from './core/context.ts';
import { ALL_STATE_DOMAINS, type StateDomain } from './core/domains.ts';
import { Engines } from './core/engines.ts';
import { PaneError } from './core/errors.ts';
import type {
  BotHarnessRepository,
  BotJourneyRepository,
  MissionLists,
  BotMessageRepository,
  RowStores,
  StateRepository,
} from './core/repository.ts';
import { SaveQueue } from './core/saveQueue.ts';
import { shutdown } from './core/shutdown.ts';
import { type OnMark, Store } from './core/store.ts';

export interface AppStateOptions {
  /** What the repository has loaded; from now on it belongs to the state. */
  snapshot: AppSnapshot;
  repo: StateRepository;
  panes: PaneRouter;
  broadcast: Broadcast;
  onMark?: OnMark;
  folders?: Partial<StateFolders>;
  now?: () => number;
  exists?: (path: string) => Promise<boolean>;
}

const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

/** Lists and records are live: a reader sees later changes, and changes them only through the operations. */
export type StateView = {
  readonly [K in keyof AppSnapshot]: AppSnapshot[K] extends (infer Row)[] ? readonly Readonly<Row>[] : AppSnapshot[K];
};

/** The only owner and writer of the application state. It joins the modules and has no rules of its own. */
export class AppState extends Engines {
  readonly observers: Observers;
  readonly settings: SettingsState;
  readonly workspaces: Workspaces;
  readonly panes: Panes;
  readonly costs: Costs;
  readonly restart: Restart;
  readonly missions: Missions;
  readonly maestros: Maestros;
  readonly models: Models;
  readonly squads: Squads;
  readonly tasks: Tasks;
  readonly board: Board;
  readonly inbox: Inbox;
  readonly attachments: Attachments;
  readonly skillReview: SkillReviews;
  readonly memory: Memory;
  readonly notices: Notices;
  readonly bots: Bots;
  readonly web: WebRecords;
  readonly pluginHost: PluginHost;
  readonly contextFeed: ContextFeed;
  readonly evolutionFeed: EvolutionFeed;

  readonly botMessages: BotMessageRepository;
  readonly botHarnesses: BotHarnessRepository;
  readonly botJourneys: BotJourneyRepository;
  readonly missionLists: MissionLists;

  readonly broadcast: Broadcast;

  readonly #store: Store;
  readonly #saves: SaveQueue;
  readonly #ctx: WholeContext;
  #end: Promise<void> | undefined;

  constructor({
    snapshot,
    repo,
    panes,
    broadcast,
    onMark,
    folders,
    now = Date.now,
    exists = isThere,
  }: AppStateOptions) {
    super();
    this.broadcast = broadcast;
    followLanguage(() => this.uiLocale());
    let unsaved: Pushes['state:unsaved'] = false;
    /** Told again after each save: a window may have been opened meanwhile. */
    const tellUnsaved = (what: typeof unsaved) => {
      if (what || unsaved) broadcast('state:unsaved', what);
      unsaved = what;
    };
    this.#saves = new SaveQueue({
      save: (dirty, waits) => {
        repo.save(snapshot, dirty, waits);
        tellUnsaved(repo.losesSecrets ? 'secrets' : false);
      },
      onError: (error) => {
        console.error('[state] save failed; trying again:', error);
        tellUnsaved('changes');
      },
      now,
    });
    const rows = 'appendBotMessage' in repo ? (repo as StateRepository & RowStores) : createMemoryRowStores();
    this.botMessages = rows;
    this.botHarnesses = rows;
    this.botJourneys = rows;
    this.missionLists = rows;
    this.#store = new Store(snapshot, broadcast, this.#saves, onMark);
    const ctx: WholeContext = {
      state: this,
      store: this.#store,
      repo,
      panes,
      folders: { boardAttachments: null, attachments: null, ...folders },
      now,
      exists,
    };
    this.#ctx = ctx;
    this.observers = createObservers(ctx);
    this.settings = createSettingsState(ctx);
    this.workspaces = createWorkspaces(ctx);
    this.panes = createPanes(ctx);
    this.costs = createCosts(ctx);
    this.restart = createRestart(ctx);
    this.missions = createMissions(ctx);
    this.maestros = createMaestros(ctx);
    this.models = createModels(ctx);
    this.squads = createSquads(ctx);
    this.tasks = createTasks(ctx);
    this.board = createBoard(ctx);
    this.inbox = createInbox(ctx);
    this.attachments = createAttachments(ctx);
    this.skillReview = createSkillReviews(ctx);
    this.memory = createMemory(ctx);
    this.notices = createNotices(ctx);
    this.bots = createBots(ctx);
    this.web = createWebRecords(ctx);
    this.pluginHost = createPluginHost(ctx);
    this.contextFeed = createContextFeed(ctx);
    this.evolutionFeed = createEvolutionFeed(ctx);
  }

  get(): StateView {
    return this.#store.snapshot;
  }

  getSettings(): Settings {
    return this.#store.snapshot.settings;
  }

  /** What opens the maker's own services; its `key` is empty while none is set. For the main process only. */
  serviceCredentials(): ServiceCredentials {
    return this.#ctx.repo.serviceCredentials;
  }

  uiLocale(): Locale {
    return resolveLocale(this.getSettings().locale, this.systemLocale);
  }

  attachOrchestration(...parts: Parameters<Maestros['attachOrchestration']>): void {
    this.maestros.attachOrchestration(...parts);
  }

  attachEvuProbe(...probe: Parameters<Models['attachEvuProbe']>): void {
    this.models.attachEvuProbe(...probe);
  }

  attachModelDiscovery(...discover: Parameters<Models['attachModelDiscovery']>): void {
    this.models.attachModelDiscovery(...discover);
  }

  readonly attachEvolution: EvolutionFeed['attachEvolution'] = (make) => this.evolutionFeed.attachEvolution(make);

  notify(...notice: Parameters<Notices['notify']>): void {
    this.notices.notify(...notice);
  }

  announceVoice(...announcement: Parameters<Notices['announceVoice']>): void {
    this.notices.announceVoice(...announcement);
  }

  /** Has whole lists saved, which nobody is shown. Without a name: all of them. */
  persist(...domains: StateDomain[]): void {
    const names = domains.length > 0 ? domains : ALL_STATE_DOMAINS;
    this.#store.changed({ show: [], save: Object.fromEntries(names.map((name) => [name, 'all' as const])) });
  }

  /** For what a person or an agent asks: once they hear that it is done, no crash may undo it. */
  durably<T>(answer: () => T | Promise<T>): Promise<T> {
    return this.#saves.answerSaved(answer);
  }

  completeOnboarding(): true {
    this.#store.snapshot.onboarded = true;
    this.persist('meta');
    return true;
  }

  /** What a running mission has used of the subscriptions, as its sampler found. */
  applyMissionUsageSample(missionId: string, missionUsage: MissionUsageWindow[]): void {
    const mission = this.missions.findMission(missionId);
    if (!mission) return;
    mission.missionUsage = missionUsage;
    this.missions.missionChanged(mission);
  }

  requireBrowser(): BrowserPaneService {
    if (!this.browser) throw new PaneError('NO_BROWSER', 'The browser pane service is not available.');
    return this.browser;
  }

  /** Ends what runs and writes everything. What was waiting to be saved is written first. */
  shutdown(): Promise<void> {
    return (this.#end ??= shutdown(this.#ctx, this.#saves));
  }
}
