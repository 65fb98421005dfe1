import type { Effort } from '@halvek/shared/domain/adapter';
import type { MissionMode } from '@halvek/shared/domain/mission';
import type { Squad } from '@halvek/shared/domain/squad';
import { useDraftFiles, waitingIn } from '../store/drafts.ts';
import { DEFAULT_MISSION_CAP } from './missionChoices.ts';

/** What is written and chosen for a mission that has not begun. */
export interface Brief {
  brief: string;
  mode: MissionMode;
  cap: number | null;
  e2e: boolean;
  effort: Effort | null;
  figmaSourceIds: string[];
  modelPool: string[];
  agentModels: Record<string, string>;
}

export const blankBrief = ({ briefTemplate }: Squad): Brief => ({
  brief: briefTemplate,
  mode: 'squad',
  cap: DEFAULT_MISSION_CAP,
  e2e: false,
  effort: null,
  figmaSourceIds: [],
  modelPool: [],
  agentModels: {},
});

/** Each project has its own for each squad. */
export const placeOfBrief = (workspaceId: string | null, squad: Squad): string => `${workspaceId} ${squad.id}`;

/** More than options was chosen there. */
export const isBegun = (place: string): boolean =>
  Boolean(waitingIn<Brief>(place)?.brief?.trim() || useDraftFiles.getState()[place]?.length);
