/** Requests that change missions; the store takes what the main process answers. A refused one changes nothing. */
import { useApp } from './app.ts';
import { dismissSkillReviewOffer } from './workspaces.ts';

export const deleteMission = async (missionId: string): Promise<void> => {
  const { missions, tasks, panes } = await evu.mission.delete(missionId);
  const { activeMissionId, patch, setActiveMission } = useApp.getState();
  patch({ missions, tasks, panes });
  if (activeMissionId === missionId) setActiveMission(null);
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
