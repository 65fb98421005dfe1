import { type Mission, missionStopped } from '@halvek/shared/domain/mission';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';

/** Automatic resumes of one mission, within a sliding window. */
export const MAESTRO_RESPAWN_LIMIT = 3;
export const MAESTRO_RESPAWN_WINDOW_MS = 600_000;

/** The times of the automatic resumes with a new one at `now`; null when there have been too many. */
export const respawnTimes = (earlier: readonly number[], now: number): number[] | null => {
  const recent = earlier.filter((at) => now - at < MAESTRO_RESPAWN_WINDOW_MS);
  return recent.length < MAESTRO_RESPAWN_LIMIT ? [...recent, now] : null;
};

/** Whether the mission still needs its maestro. */
export const isOpen = (mission: Mission | undefined): mission is Mission =>
  mission !== undefined && !missionStopped(mission);

export const missionFailures = ({ state, now }: StateContext<'announceVoice' | 'missions' | 'notify' | 'watchdog'>) => {
  /** `finishedAt` is left alone by a maestro that never began. */
  const failMission = (mission: Mission, summary: string, finishedAt = mission.finishedAt) =>
    state.missions.endMission(mission, { status: 'failed', summary, finishedAt });

  const maestroNotResumed = ({ id: missionId, summary }: Mission) =>
    state.notify(say('notResumed', { summary: summary ?? '' }), 'error', { missionId });

  return {
    failMission,
    maestroNotResumed,

    /** The maestro was killed from outside, but its executors live: a new one takes over. */
    async resumeKilled(mission: Mission, code: number) {
      mission.status = 'failed'; // only a stopped mission can be resumed
      state.notify(say('maestroKilled', { code }), 'warn', { missionId: mission.id });
      const { status } = await state.missions.resumeMission(mission.id, { externalKill: { code } });
      if (status === 'failed') maestroNotResumed(mission);
    },

    /** `lastLine` of its pane mostly says why. */
    maestroGaveUp(mission: Mission, code: number, lastLine: string) {
      const withReason = (sentence: string) => (lastLine ? `${sentence} “${lastLine}”` : sentence);
      const summary = `Maestro exited without finishing the mission (exit code ${code}).`;
      failMission(mission, withReason(summary), now());
      state.watchdog?.forget(mission.id);
      state.notify(withReason(say('maestroGaveUp', { code })), 'error', { missionId: mission.id });
      state.announceVoice(mission.id, say('maestroGaveUpSpoken', { code }), 'error');
    },
  };
};
