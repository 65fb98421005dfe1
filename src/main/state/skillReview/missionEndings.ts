import type { StateContext } from '../core/context.ts';
import type { MissionEndings } from './index.ts';

export const createMissionEndings = ({ state, store, now }: StateContext): MissionEndings => {
  const closeOrphanedSkillReview: MissionEndings['closeOrphanedSkillReview'] = ({ skillReview, status, summary }) => {
    if (skillReview?.status !== 'running') return;
    const isDone = status === 'done';
    const ending = isDone ? 'Mission finished.' : 'Mission ended before the review finished.';
    Object.assign(skillReview, {
      status: isDone ? 'done' : 'failed',
      finishedAt: now(),
      summary: summary || ending,
    });
  };

  const closeBrowsers = async (paneIds: readonly string[]) => {
    for (const paneId of paneIds) {
      try {
        await state.panes.closePane(paneId);
      } catch (error) {
        console.error(`[mission-end] could not close browser pane ${paneId}:`, error);
      }
    }
  };
  const releaseMissionBrowsers = (missionId: string) => {
    const browsers = store.snapshot.panes.filter((pane) => pane.missionId === missionId && pane.adapter === 'browser');
    void closeBrowsers(browsers.map(({ id }) => id));
  };

  return {
    closeOrphanedSkillReview,
    releaseMissionBrowsers,

    finishMissionWithSummary(missionId, summary) {
      const mission = state.missions.findMission(missionId);
      if (!mission) return null;
      state.missions.clearTimers(missionId);
      state.maestros.liveMaestro(missionId)?.endInput();
      Object.assign(mission, { status: 'done', finishedAt: now(), summary });
      closeOrphanedSkillReview(mission);
      releaseMissionBrowsers(missionId);
      state.missions.missionChanged(mission);
      // Only agent evolution hears of this end: the context engine and plug-ins follow those that the app makes.
      state.evoHook((evidence) => evidence.onMissionFinished(missionId, 'done', false));
      return mission;
    },

    setMissionWorktree(missionId, branch) {
      const mission = state.missions.findMission(missionId);
      if (!mission) return;
      mission.worktree = branch;
      state.missions.missionChanged(mission);
    },
  };
};
