/**
 * `useApp`: the UI's mirror of the application state, and what the shell itself remembers. The main process owns the
 * state; a page that loads anew starts from the next snapshot.
 */
import type { BotGuards } from '@halvek/shared/domain/bot/guards';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { Mission } from '@halvek/shared/domain/mission';
import { setDiscoveredModels } from '@halvek/shared/domain/modelCatalog';
import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneEvent, PromptKind } from '@halvek/shared/domain/paneEvent';
import type { InstalledPlugin, PluginCatalogEntry } from '@halvek/shared/domain/plugin';
import type { ClaudeBilling, EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import type { Task } from '@halvek/shared/domain/task';
import type { WorkspaceInspection } from '@halvek/shared/ipc/records';
import type { Settings } from '@halvek/shared/ipc/settings';
import type { AppSnapshot, Catalog } from '@halvek/shared/ipc/snapshot';
import { create } from 'zustand';
import { missionAtWork } from './missionAtWork.ts';
import { keepArranged, movePane } from './movePane.ts';
import { type WithId, reconcileById } from './reconcile.ts';

export type AppScreen =
  | 'onboarding'
  | 'cockpit'
  | 'squads'
  | 'settings'
  | 'marketplace'
  | 'skills'
  | 'plugins'
  | 'bots'
  | 'evolution'
  | 'webSessions'
  | 'pluginView'
  | 'memory'
  | 'home'
  | 'context'
  | 'subscriptions';
export type CockpitTab = 'terminals' | 'board' | 'skills';

/** Lists whose unchanged elements stay the same objects, so that only readers of a changed one draw again. */
const reconciledKeys = [
  'panes',
  'missions',
  'workspaces',
  'tasks',
  'boardColumns',
  'boardCards',
  'customSquads',
  'bots',
  'botConversations',
  'botDelegations',
  'webAccounts',
  'webLoginRequests',
] as const;
const replacedKeys = [
  'activeWorkspaceId',
  'onboarded',
  'closedPanes',
  'modelWindows',
  'discoveredModels',
  'clis',
  'botGrants',
  'webAccountGrants',
] as const;
type MirroredKey = (typeof reconciledKeys)[number] | (typeof replacedKeys)[number];

export interface AppState extends Pick<AppSnapshot, MirroredKey> {
  ready: boolean; // the first snapshot is here
  settings: Settings | null;

  // asked for beside the snapshot
  catalog: Catalog | null;
  billing: ClaudeBilling | null;
  botGuards: BotGuards | null;
  evuUsage: EvuUsageSummary | null;
  evuUsageAsOf: string | null; // ISO time
  pluginCatalog: PluginCatalogEntry[];
  installedPlugins: InstalledPlugin[];

  // the shell's own
  screen: AppScreen;
  activeMissionId: string | null;
  cockpitTab: CockpitTab;
  gridLayout: string;
  focusedPaneId: string | null;
  maximizedPaneId: string | null;
  hasArrangedPanes: boolean; // the person has: their order holds, not the main process'
  promptKinds: Record<string, PromptKind | null>; // by pane; null: answered
  sidebarCollapsed: boolean;
  voiceOpen: boolean;
  subprojectChoice: WorkspaceInspection | null; // waits for the user's choice of a project inside of a folder
  activePluginView: { pluginId: string; viewId: string } | null;
}

interface AppActions {
  hydrate: (snapshot: AppSnapshot) => void;
  patch: (partial: Partial<AppSnapshot>) => void;
  applyPaneEvents: (events: readonly PaneEvent[]) => void;
  upsertMission: (mission: Mission) => void;
  upsertTask: (task: Task) => void;
  addPane: (pane: Pane) => void;
  removePane: (id: string) => void;
  focusPane: (id: string | null) => void;
  toggleMaximize: (id: string) => void;
  /** Moves the pane `from` to the place of the pane `to`. */
  reorderPanes: (from: string, to: string) => void;
  setGridLayout: (name: string) => void;
  toggleSidebar: () => void;
  setActiveMission: (id: string | null) => void;
  setCockpitTab: (tab: CockpitTab) => void;
  setScreen: (screen: AppScreen) => void;
  openPluginView: (pluginId: string, viewId: string) => void;
  setVoiceOpen: (open: boolean) => void;
  setSubprojectChoice: (inspection: WorkspaceInspection | null) => void;
  setSettings: (settings: Settings) => void;
  setCatalog: (catalog: Catalog) => void;
  setClis: (clis: CliInfo[]) => void;
  setBilling: (billing: ClaudeBilling) => void;
  setBotGuards: (guards: BotGuards) => void;
  setPluginCatalog: (entries: PluginCatalogEntry[]) => void;
  setInstalledPlugins: (plugins: InstalledPlugin[]) => void;
  setEvuUsage: (summary: EvuUsageSummary | null) => void;
  upsertInstalledPlugin: (plugin: InstalledPlugin) => void;
  removeInstalledPlugin: (pluginId: string) => void;
}

export const emptyAppState: AppState = {
  ready: false,
  workspaces: [],
  activeWorkspaceId: null,
  panes: [],
  closedPanes: [],
  missions: [],
  tasks: [],
  boardColumns: [],
  boardCards: [],
  customSquads: [],
  onboarded: false,
  modelWindows: {},
  discoveredModels: {},
  clis: [],
  bots: [],
  botConversations: [],
  botDelegations: [],
  botGrants: [],
  webAccounts: [],
  webAccountGrants: [],
  webLoginRequests: [],
  settings: null,
  catalog: null,
  billing: null,
  botGuards: null,
  evuUsage: null,
  evuUsageAsOf: null,
  pluginCatalog: [],
  installedPlugins: [],
  screen: 'cockpit',
  activeMissionId: null,
  cockpitTab: 'terminals',
  gridLayout: '2x2',
  focusedPaneId: null,
  maximizedPaneId: null,
  hasArrangedPanes: false,
  promptKinds: {},
  sidebarCollapsed: false,
  voiceOpen: false,
  subprojectChoice: null,
  activePluginView: null,
};

/** Hands the models that the installed CLIs reported to the shared tables, so that both processes offer the same ones. */
export const syncDiscoveredModels = (
  next: AppSnapshot['discoveredModels'] | undefined,
): AppSnapshot['discoveredModels'] => {
  const models = next ?? {};
  setDiscoveredModels(models);
  return models;
};

/** The item stands in for the one with its id, or is new in the list. */
export const upsert = <T extends WithId>(list: readonly T[], item: T, place: 'first' | 'last' = 'last'): T[] => {
  if (list.some(({ id }) => id === item.id)) return list.map((old) => (old.id === item.id ? item : old));
  return place === 'first' ? [item, ...list] : [...list, item];
};

const inOrder = ({ hasArrangedPanes, panes }: AppState, next: Pane[]): Pane[] =>
  hasArrangedPanes ? keepArranged(panes, next) : next;

/** What the shell remembers of panes, without those that are gone. */
const withPanes = (state: AppState, panes: Pane[]): Partial<AppState> => {
  const alive = new Set(panes.map(({ id }) => id));
  const { focusedPaneId, maximizedPaneId, promptKinds } = state;
  return {
    panes,
    promptKinds: Object.keys(promptKinds).every((id) => alive.has(id))
      ? promptKinds
      : Object.fromEntries(Object.entries(promptKinds).filter(([id]) => alive.has(id))),
    focusedPaneId: focusedPaneId === null || alive.has(focusedPaneId) ? focusedPaneId : (panes[0]?.id ?? null),
    maximizedPaneId: maximizedPaneId !== null && alive.has(maximizedPaneId) ? maximizedPaneId : null,
  };
};

export const useApp = create<AppState & AppActions>()((set) => ({
  ...emptyAppState,

  hydrate: (snapshot) =>
    set((state) => ({
      ...Object.fromEntries(
        [...reconciledKeys, ...replacedKeys].map((key) => [key, snapshot[key] ?? emptyAppState[key]]),
      ),
      panes: inOrder(state, snapshot.panes),
      ready: true,
      settings: snapshot.settings,
      discoveredModels: syncDiscoveredModels(snapshot.discoveredModels),
      gridLayout: snapshot.settings.gridLayout || emptyAppState.gridLayout,
      // After a restart the panes of a mission show at once, not only when the user has picked it again.
      activeMissionId: missionAtWork(snapshot.panes, snapshot.activeWorkspaceId),
      screen: snapshot.onboarded ? 'cockpit' : 'onboarding',
    })),

  patch: (partial) =>
    set((state) => {
      const next: Record<string, unknown> = {};
      if (partial.discoveredModels) syncDiscoveredModels(partial.discoveredModels);
      for (const key of reconciledKeys) {
        const list = key === 'panes' ? partial.panes && inOrder(state, partial.panes) : partial[key];
        if (list) next[key] = reconcileById(state[key] as WithId[], list as WithId[]);
      }
      for (const key of [...replacedKeys, 'settings'] as const) {
        if (partial[key] !== undefined) next[key] = partial[key];
      }
      if (next.panes) Object.assign(next, withPanes(state, next.panes as Pane[]));
      return next;
    }),

  applyPaneEvents: (events) =>
    set((state) => {
      const changes = new Map<string, Partial<Pane>>();
      const prompts: Record<string, PromptKind | null> = {};
      for (const event of events) {
        if (event.type === 'prompt') prompts[event.paneId] = event.kind;
        if (event.type === 'status') {
          changes.set(event.paneId, { ...changes.get(event.paneId), status: event.status });
        }
        if (event.type === 'metrics') {
          changes.set(event.paneId, { ...changes.get(event.paneId), metrics: event.metrics as Pane['metrics'] });
        }
      }
      const next: Partial<AppState> = {};
      if (changes.size > 0) {
        next.panes = state.panes.map((pane) => {
          const change = changes.get(pane.id);
          return change ? { ...pane, ...change } : pane;
        });
      }
      if (Object.keys(prompts).length > 0) next.promptKinds = { ...state.promptKinds, ...prompts };
      return Object.keys(next).length > 0 ? next : state;
    }),

  upsertMission: (mission) => set((state) => ({ missions: upsert(state.missions, mission, 'first') })),
  upsertTask: (task) => set((state) => ({ tasks: upsert(state.tasks, task) })),

  addPane: (pane) =>
    set((state) => ({
      panes: state.panes.some(({ id }) => id === pane.id) ? state.panes : [...state.panes, pane],
      focusedPaneId: state.focusedPaneId ?? pane.id,
    })),
  removePane: (id) =>
    set((state) =>
      withPanes(
        state,
        state.panes.filter((pane) => pane.id !== id),
      ),
    ),
  focusPane: (focusedPaneId) => set({ focusedPaneId }),
  toggleMaximize: (id) => set((state) => ({ maximizedPaneId: state.maximizedPaneId === id ? null : id })),
  reorderPanes: (from, to) =>
    set((state) => {
      const panes = movePane(state.panes, from, to);
      return panes === state.panes ? state : { panes, hasArrangedPanes: true };
    }),

  setGridLayout: (gridLayout) => set({ gridLayout }),
  toggleSidebar: () => set((state) => ({ sidebarCollapsed: !state.sidebarCollapsed })),
  setActiveMission: (activeMissionId) =>
    set((state) => ({
      activeMissionId,
      cockpitTab: state.missions.find(({ id }) => id === activeMissionId)?.skillReview ? 'skills' : 'terminals',
    })),
  setCockpitTab: (cockpitTab) => set({ cockpitTab }),
  setScreen: (screen) => set({ screen }),
  openPluginView: (pluginId, viewId) => set({ activePluginView: { pluginId, viewId }, screen: 'pluginView' }),
  setVoiceOpen: (voiceOpen) => set({ voiceOpen }),
  setSubprojectChoice: (subprojectChoice) => set({ subprojectChoice }),

  setSettings: (settings) => set({ settings }),
  setCatalog: (catalog) => set({ catalog }),
  setClis: (clis) => set({ clis }),
  setBilling: (billing) => set({ billing }),
  setBotGuards: (botGuards) => set({ botGuards }),
  setPluginCatalog: (pluginCatalog) => set({ pluginCatalog }),
  setInstalledPlugins: (installedPlugins) => set({ installedPlugins }),
  setEvuUsage: (evuUsage) => {
    if (evuUsage) set({ evuUsage, evuUsageAsOf: new Date().toISOString() });
  },
  upsertInstalledPlugin: (plugin) =>
    set(({ installedPlugins }) => ({
      installedPlugins: installedPlugins.some(({ pluginId }) => pluginId === plugin.pluginId)
        ? installedPlugins.map((old) => (old.pluginId === plugin.pluginId ? plugin : old))
        : [...installedPlugins, plugin],
    })),
  removeInstalledPlugin: (id) =>
    set((state) => ({ installedPlugins: state.installedPlugins.filter(({ pluginId }) => pluginId !== id) })),
}));
