/** The assistant's commands, carried out by what the screens call. Those that need the person's word have it. */
import { type Mission, MISSION_ENDED } from '@halvek/shared/domain/mission';
import type { HalvekCommand } from '@halvek/shared/ipc/halvek';
import type { SettingsPatch } from '@halvek/shared/ipc/settings';
import { ipcMessage } from '../kit/errors.ts';
import { createPane } from '../newPane.ts';
import { DEFAULT_MISSION_CAP, squadHasQa } from '../squads/missionChoices.ts';
import { useApp } from '../store/app.ts';
import { missionAtWork } from '../store/missionAtWork.ts';
import { deleteMission, showMission } from '../store/missions.ts';
import { closePane } from '../store/panes.ts';
import { busyWorkspaceIds, focusedPane, mergeSquads } from '../store/selectors.ts';
import { saveSettings } from '../store/settings.ts';
import { activateWorkspace, closeWorkspace, openInspected, pickAndOpenWorkspace } from '../store/workspaces.ts';
import { stopHalvekNarration } from './store.ts';
import { currentText } from './texts.ts';

export interface CommandResult {
  ok: boolean;
  message?: string;
}

const app = () => useApp.getState();
const done = (message: string): CommandResult => ({ ok: true, message });
const refused = (
  key:
    | 'noWorkspace'
    | 'noMission'
    | 'missionEnded'
    | 'noSquad'
    | 'noPane'
    | 'noMissionForTell'
    | 'sendFailed'
    | 'workspaceCloseBlocked'
    | 'pageKept',
) => ({
  ok: false,
  message: currentText()(`halvek.${key}`),
});

/** Into the project for which something was ordered, if the person has left it. False when it is closed. */
const returnTo = async (workspaceId = app().activeWorkspaceId): Promise<boolean> => {
  const { workspaces, activeWorkspaceId } = app();
  if (!workspaceId || !workspaces.some(({ id, closed }) => id === workspaceId && !closed)) return false;
  if (workspaceId !== activeWorkspaceId) await activateWorkspace(workspaceId);
  return true;
};

/** Otherwise it would lose its outcome, and count as aborted or paused. */
const unlessEnded = async (missionId: string, act: (id: string) => Promise<unknown>) => {
  const mission = app().missions.find(({ id }) => id === missionId);
  if (mission && MISSION_ENDED.includes(mission.status)) return refused('missionEnded');
  await act(missionId);
  return undefined;
};

/** A mission that could not start comes back like any other: its status tells, and its summary says why. */
const unlessStarted = ({ status, summary }: Mission): CommandResult | undefined =>
  status === 'failed' ? { ok: false, message: summary || currentText()('halvek.failed') } : undefined;

type Runners = {
  [Command in HalvekCommand as Command['type']]: (
    command: Command,
  ) => CommandResult | void | Promise<CommandResult | void>;
};

const RUNNERS: Runners = {
  navigate: ({ screen }) => app().setScreen(screen),
  cockpitTab({ tab }) {
    const { activeMissionId, activeWorkspaceId, panes, setActiveMission } = app();
    if (tab !== 'terminals' && !activeMissionId) {
      const missionId = missionAtWork(panes, activeWorkspaceId); // only missions have the other tabs
      if (!missionId) return refused('noMission');
      setActiveMission(missionId);
    }
    return useApp.setState({ screen: 'cockpit', cockpitTab: tab });
  },
  sidebarToggle: () => app().toggleSidebar(),
  stopNarration: stopHalvekNarration,
  help: () => done(currentText()('halvek.help')),

  workspaceActivate: async ({ workspaceId }) => ((await returnTo(workspaceId)) ? undefined : refused('noWorkspace')),
  workspaceOpen: ({ path }) => (path ? openInspected(path) : pickAndOpenWorkspace()),
  async workspaceClose({ workspaceId }) {
    const isBusy = () => busyWorkspaceIds(app()).includes(workspaceId);
    if (!isBusy() && (await closeWorkspace(workspaceId))) return undefined;
    return refused(isBusy() ? 'workspaceCloseBlocked' : 'pageKept');
  },

  async missionCreate({ brief, squadId, mode, e2e, start, ...place }) {
    if (!(await returnTo(place.workspaceId))) return refused('noWorkspace');
    const { activeWorkspaceId, catalog, customSquads } = app();
    const workspaceId = place.workspaceId ?? activeWorkspaceId!;
    const squads = mergeSquads(catalog, customSquads);
    const squad = squads.find(({ id }) => id === squadId) ?? (mode === 'squad' ? squads[0] : undefined);
    if (mode === 'squad' && !squad) return refused('noSquad');
    const { id } = await evu.mission.create({
      workspaceId,
      mode,
      squadId: squad?.id ?? null,
      brief,
      maxUsd: DEFAULT_MISSION_CAP, // nobody has seen a price
      e2e: e2e && squad !== undefined && squadHasQa(squad),
    });
    await showMission(id);
    const failure = start ? unlessStarted(await evu.mission.start(id)) : undefined;
    if (failure) return failure;
    return squad && done(currentText()('halvek.missionCreated', { squad: squad.name }));
  },
  async missionSwitch({ missionId }) {
    const home = app().missions.find(({ id }) => id === missionId)?.workspaceId;
    if (home && !(await returnTo(home))) return refused('noWorkspace'); // its panes are shown only there
    return showMission(missionId);
  },
  missionPause: ({ missionId }) => unlessEnded(missionId, evu.mission.pause),
  async missionResume({ missionId }) {
    const before = app().missions.find(({ id }) => id === missionId)?.status;
    const mission = await (before === 'draft' ? evu.mission.start(missionId) : evu.mission.resume(missionId));
    return before === 'done' && mission.status === 'done' ? refused('missionEnded') : unlessStarted(mission);
  },
  missionAbort: ({ missionId }) => unlessEnded(missionId, evu.mission.abort),
  missionArchive: ({ missionId }) => evu.mission.archive(missionId).then(() => {}),
  missionDelete: async ({ missionId }) => ((await deleteMission(missionId)) ? undefined : refused('pageKept')),
  async missionTell({ missionId, text }) {
    const target = missionId ?? app().activeMissionId;
    const isPaused = app().missions.some(({ id, status }) => id === target && status === 'paused'); // it goes on
    const hasMaestro = app().panes.some((one) => one.engine === 'maestro' && one.missionId === target);
    if (!target || !(isPaused || hasMaestro)) return refused('noMissionForTell');
    const { accepted, message } = await evu.mission.sendMessage(target, text);
    if (message) return { ok: false, message }; // it is kept, but no maestro reads it yet
    return accepted ? undefined : refused('sendFailed');
  },

  // The contract lets no other field through, and the main process checks the values.
  settingsSet: ({ patch }) => saveSettings(patch as SettingsPatch),
  async gridLayout({ layout }) {
    await saveSettings({ gridLayout: layout });
    app().setGridLayout(layout);
  },

  paneCreate: async ({ adapter, workspaceId }) =>
    (await returnTo(workspaceId)) && (await createPane(adapter ? { adapter } : undefined))
      ? undefined
      : refused('noWorkspace'),
  async paneClose({ paneId }) {
    const id = paneId ?? focusedPane(app())?.id;
    if (!id) return refused('noPane');
    return (await closePane(id)) ? undefined : refused('pageKept');
  },
};

const executeHalvekCommand = async (command: HalvekCommand): Promise<CommandResult> => {
  try {
    return (await RUNNERS[command.type](command as never)) ?? { ok: true };
  } catch (error) {
    return { ok: false, message: ipcMessage(error) || currentText()('halvek.failed') };
  }
};

/** In order. Those after a failure are skipped. */
export const runCommands = async (commands: readonly HalvekCommand[]): Promise<CommandResult[]> => {
  const results: CommandResult[] = [];
  for (const command of commands) {
    results.push(
      results.at(-1)?.ok === false ? { ok: false, message: 'skipped' } : await executeHalvekCommand(command),
    );
  }
  return results;
};
