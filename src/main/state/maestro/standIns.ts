import { randomUUID } from 'node:crypto';
import { squadById } from '../../maestro/catalogue/squads.ts';
import type { AppState } from '../index.ts';

export const standIns = (state: AppState) => {
  state.squads.squadById = (id) => squadById(id ?? '') ?? null;
  state.maestros.resolveMaestro = () => 'claude-code';
  state.maestros.resolveMaestroInPool = (backend) => backend;
  state.maestros.resolveMaestroModel = () => null;
  state.maestros.userDefaultAdapter = async () => null;
  state.models.maestroEnv = () => ({});
  state.inbox.inboxUnread = () => [];
  state.tasks.setMissionPlan = (missionId, titles) => {
    const snapshot = state.get() as any;
    const tasks = titles.map((title, order) => ({
      id: randomUUID(),
      missionId,
      title,
      assignedPaneId: null,
      status: 'pending' as const,
      result: null,
      order,
    }));
    snapshot.tasks = [...snapshot.tasks.filter((t: any) => t.missionId !== missionId), ...tasks];
    const mission = state.missions.requireMission(missionId);
    if (mission.status === 'draft' || mission.status === 'planning') mission.status = 'running';
    state.missions.missionChanged(mission);
    return tasks;
  };
  state.tasks.updateTask = (id, status, result, paneId) => {
    const task = (state.get() as any).tasks.find((t: any) => t.id === id);
    if (!task) return false;
    task.status = status;
    if (result !== null) task.result = result;
    if (paneId !== null) task.assignedPaneId = paneId;
    return true;
  };
};
