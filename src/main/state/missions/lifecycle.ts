import { randomUUID } from 'node:crypto';
import { BUSY_MISSION, type Mission, missionStoppedByBudget } from '@halvek/shared/domain/mission';
import { cutText } from '@halvek/shared/values';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';
import { newMission } from './create.ts';
import type { MissionLifecycle } from './index.ts';
import { runScriptedMission } from './scripted.ts';

type Uses = 'maestros' | 'missions' | 'models' | 'observers' | 'panes' | 'squads' | 'tasks' | 'workspaces';

const MAX_NAME_LENGTH = 80;

export const createLifecycle = ({ state, store, now }: StateContext<Uses>): MissionLifecycle => {
  const timers = new Map<string, NodeJS.Timeout[]>();

  const findMission: MissionLifecycle['findMission'] = (missionId) =>
    store.snapshot.missions.find(({ id }) => id === missionId);

  const requireMission = (missionId: string): Mission => {
    const mission = findMission(missionId);
    if (!mission) throw new Error(`mission ${missionId} not found`);
    return mission;
  };

  const missionChanged = (mission: Mission) => {
    store.changed({ show: { 'mission:update': mission }, save: { missions: [mission.id] } });
    return mission;
  };

  const clearTimers = (missionId: string) => {
    for (const timer of timers.get(missionId) ?? []) clearTimeout(timer);
    timers.delete(missionId);
  };

  const setMissionBudget = (missionId: string, maxUsd: number | null) => {
    const mission = requireMission(missionId);
    mission.maxUsd = maxUsd;
    return missionChanged(mission);
  };

  return {
    findMission,
    requireMission,
    missionChanged,
    clearTimers,
    clearAllTimers: () => [...timers.keys()].forEach(clearTimers),

    async createMission(input) {
      const maestro = await state.maestros.resolveMaestro();
      const squad = state.squads.squadById(input.squadId);
      const mission = newMission(input, {
        id: randomUUID(),
        now: now(),
        squad,
        workspace: state.workspaces.findWorkspace(input.workspaceId),
        maestro,
      });
      mission.maestro = state.maestros.resolveMaestroInPool(mission.maestro, squad, mission, state.models.clis);
      store.snapshot.missions.unshift(mission);
      store.changed({ show: [], save: { missions: 'all' } }); // whole: a single row would be stored as the last one
      state.observers.missionCreated(mission);
      return mission;
    },

    async startMission(missionId) {
      const mission = requireMission(missionId);
      if (mission.status === 'running') return mission;
      if (mission.maestro !== 'mock') return state.maestros.runMaestroMission(mission);
      clearTimers(missionId);
      runScriptedMission(state, mission, (delayMs, step) => {
        const list = timers.get(missionId) ?? [];
        timers.set(missionId, [...list, setTimeout(step, delayMs)]);
      });
      return mission;
    },

    pauseMission(missionId) {
      const mission = requireMission(missionId);
      state.maestros.stopMaestro(missionId);
      clearTimers(missionId);
      mission.status = 'paused';
      return missionChanged(mission);
    },

    archiveMission(missionId) {
      const mission = requireMission(missionId);
      // It would go on where nobody could see what it does and costs.
      if (BUSY_MISSION.includes(mission.status)) throw new Error(say('archivesNoWork', { name: mission.name }));
      mission.archived = true;
      return missionChanged(mission);
    },

    renameMission(missionId, name) {
      const mission = findMission(missionId);
      const newName = cutText(name.trim(), MAX_NAME_LENGTH).trim();
      if (!mission || !newName) return null;
      mission.name = newName;
      missionChanged(mission);
      state.observers.missionRenamed(mission);
      return mission;
    },

    setMissionMaestro: (missionId, maestro) =>
      void missionChanged(Object.assign(requireMission(missionId), { maestro })),

    setMissionWorktree(missionId, branch) {
      const mission = findMission(missionId);
      if (!mission) return;
      mission.worktree = branch;
      missionChanged(mission);
    },

    setMissionBudget,

    async setMissionBudgetAndResume(missionId, maxUsd) {
      // A mission that the user has closed or aborted stays so, whatever they had written to it before.
      const heldBack = state.missions.goesOnByMessage(missionId) && state.missions.reopenBlockedByBudget(missionId);
      const mission = setMissionBudget(missionId, maxUsd);
      const hasRoom = maxUsd === null || maxUsd > mission.usd;
      const waits = heldBack && mission.unheard.length > 0;
      return hasRoom && (missionStoppedByBudget(mission) || waits) ? state.missions.resumeMission(missionId) : mission;
    },
  };
};
