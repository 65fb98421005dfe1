import { isLiveMission, type Mission } from '@halvek/shared/domain/mission';
import { MAX_VOICE_SYNTHESIZE_CHARS } from '@halvek/shared/ipc/records';
import { cutText } from '@halvek/shared/values';
import { say } from '../texts.ts';

type Told = Pick<Mission, 'name' | 'status' | 'archived' | 'workspaceId'>;

/** Names the mission when the person could take the words for another one's, and fits the speech service. */
export const announcementText = (
  text: string,
  mission: Told | undefined,
  missions: readonly Told[],
  activeWorkspaceId: string | null,
): string => {
  const isAmbiguous =
    mission !== undefined && (missions.filter(isLiveMission).length > 1 || mission.workspaceId !== activeWorkspaceId);
  const spoken = isAmbiguous ? say('ofMission', { name: mission.name, text }) : text;
  return spoken.length > MAX_VOICE_SYNTHESIZE_CHARS ? `${cutText(spoken, MAX_VOICE_SYNTHESIZE_CHARS - 1)}…` : spoken;
};
