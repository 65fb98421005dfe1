/** Requests that change missions; the store takes what the main process answers. A refused one changes nothing. */
import { isPersonsOwn } from '@halvek/shared/domain/pane';
import { useApp } from './app.ts';
import { mayClosePanes } from './unsavedPages.ts';
import { activateWorkspace, dismissSkillReviewOffer, openWorkspace } from './workspaces.ts';

/** A click on a mission. The screen stays as it is, but one on the mission in focus leads to its panes. */
export const pickMission = (missionId: string): void => {
  const { activeMissionId, screen, setActiveMission, setScreen } = useApp.getState();
  if (missionId === activeMissionId && screen !== 'cockpit') setScreen('cockpit');
  else setActiveMission(missionId);
};

/** Leads to its panes, also in another project: they are shown only there. */
export const showMission = async (missionId: string): Promise<void> => {
  const { missions, workspaces, activeWorkspaceId } = useApp.getState();
  const homeId = missions.find(({ id }) => id === missionId)?.workspaceId;
  const home = workspaces.find(({ id }) => id === homeId);
  if (home?.closed) await openWorkspace(home.path);
  else if (home && home.id !== activeWorkspaceId) await activateWorkspace(home.id);
  const { setActiveMission, setScreen } = useApp.getState();
  setActiveMission(missionId);
  setScreen('cockpit');
};

/** False when the person would rather keep it. */
export const deleteMission = async (missionId: string): Promise<boolean> => {
  if (!(await mayClosePanes((pane) => pane.missionId === missionId && !isPersonsOwn(pane)))) return false;
  const { missions, tasks, panes } = await evu.mission.delete(missionId);
  const { activeMissionId, patch, setActiveMission } = useApp.getState();
  patch({ missions, tasks, panes });
  if (activeMissionId === missionId) setActiveMission(null);
  return true;
};

/** Has the skills of a project reviewed, and shows how it goes. */
export const startSkillReview = async (workspaceId: string): Promise<void> => {
  const mission = await evu.mission.skillReview(workspaceId);
  const { upsertMission, setActiveMission, setScreen } = useApp.getState();
  upsertMission(mission);
  setActiveMission(mission.id);
  setScreen('cockpit');
};

export const acceptSkillReviewOffer = async (workspaceId: string): Promise<void> => {
  await dismissSkillReviewOffer(workspaceId); // first, or the offer would come again after a failed start
  await startSkillReview(workspaceId);
};
