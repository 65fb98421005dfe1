import type { Mission } from '@halvek/shared/domain/mission';

export const LIVE = ['planning', 'running', 'paused', 'merging'] as const satisfies readonly Mission['status'][];
type LiveMission = Mission & { status: (typeof LIVE)[number] };

/** The missions of a workspace that can take comments. */
export const liveMissionsOf = (missions: readonly Mission[], workspaceId: string): LiveMission[] =>
  missions.filter(
    (mission): mission is LiveMission =>
      mission.workspaceId === workspaceId && !mission.archived && LIVE.some((status) => status === mission.status),
  );

/** A mission's id, or "new" for a new mission. */
export const defaultTarget = (live: readonly Pick<Mission, 'id'>[], paneMissionId: string | null): string =>
  (live.find(({ id }) => id === paneMissionId) ?? live[0])?.id ?? 'new';
