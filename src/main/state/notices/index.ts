import type { UserNotice } from '@halvek/shared/ipc/pushes';
import type { VoiceAnnouncement } from '@halvek/shared/ipc/records';
import { renderNotice } from '../../maestro/render/notice.ts';
import { NEWLINE } from '../../maestro/render/palette.ts';
import type { StateContext } from '../core/context.ts';
import { announcementText } from './announcementText.ts';

/** Notices to the person, written and spoken. Neither is part of the state, and neither ever fails. */
export interface Notices {
  /** `cause` holds the ids of what it is about, so that two notices with the same text stay two. */
  notify(message: string, level: UserNotice['level'], cause?: Record<string, unknown>): void;
  /** Speaks only while the person has the voice on. */
  announceVoice(missionId: string | null, text: string, level: VoiceAnnouncement['level']): void;
}

export const createNotices = ({ state, store }: StateContext<'maestroPanes'>): Notices => ({
  notify(message, level, cause) {
    store.push('user:notify', { ...cause, message, level });
    // The window has no other place for it than the pane in which the person follows the mission.
    const text = message.replaceAll('\n', NEWLINE);
    if (typeof cause?.missionId === 'string') {
      state.maestroPanes?.push(cause.missionId, NEWLINE + renderNotice({ level, text }));
    }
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
