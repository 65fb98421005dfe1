import type { UserNotice } from '@halvek/shared/ipc/pushes';
import type { VoiceAnnouncement } from '@halvek/shared/ipc/records';
import type { StateContext } from '../core/context.ts';
import { announcementText } from './announcementText.ts';

/** Notices to the person, written and spoken. Neither is stored, and neither ever fails. */
export interface Notices {
  /** `cause` holds the ids of what it is about, so that two notices with the same text stay two. */
  notify(message: string, level: UserNotice['level'], cause?: Record<string, unknown>): void;
  /** Speaks only while the person has the voice on. */
  announceVoice(missionId: string | null, text: string, level: VoiceAnnouncement['level']): void;
}

export const createNotices = ({ store }: StateContext): Notices => ({
  notify(message, level, cause) {
    store.push('user:notify', { ...cause, message, level });
  },

  announceVoice(missionId, text, level) {
    const { settings, missions, workspaces, activeWorkspaceId } = store.snapshot;
    if (!settings.maestroVoiceEnabled) return;
    const mission = missions.find(({ id }) => id === missionId);
    const workspace = mission && workspaces.find(({ id }) => id === mission.workspaceId);
    store.push('voice:announce', {
      missionId,
      text: announcementText(text, mission, missions, activeWorkspaceId),
      level,
      missionName: mission?.name ?? null,
      workspaceName: workspace?.name ?? null,
    });
  },
});
