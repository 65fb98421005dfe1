import type { Effort } from '@halvek/shared/domain/adapter';
import type { MissionMode } from '@halvek/shared/domain/mission';
import { createDrafts } from '../store/drafts.ts';

/** What was written and chosen for a mission that has not begun. */
export interface Brief {
  brief: string;
  mode: MissionMode;
  cap: number | null;
  e2e: boolean;
  effort: Effort | null;
  figmaSourceIds: string[];
  modelPool: string[];
  agentModels: Record<string, string>;
  /** The project that the person has taken it to, if any. */
  workspaceId?: string;
}

type Briefs = Record<string, Partial<Brief> | undefined>;

/** By project and squad. They outlive the form: "Connect Figma" and a new pane lead elsewhere. */
export const useBriefs = createDrafts<Partial<Brief>>('briefs');

/**
 * Where the brief for this project and squad is kept. One that was taken along from another project replaces none: it is
 * shown until it has begun, and then the one from here again. It also shows where it was written, as the person may only
 * have looked at the other project.
 */
export const placeOfBrief = (briefs: Briefs, workspaceId: string | null, squadId: string): string => {
  const isTakenHere = (place: string) => place.endsWith(` ${squadId}`) && briefs[place]?.workspaceId === workspaceId;
  return Object.keys(briefs).findLast(isTakenHere) ?? `${workspaceId} ${squadId}`;
};

export const takeBriefTo = (workspaceId: string, place: string): void =>
  useBriefs.setState(({ [place]: brief, ...others }) => ({ ...others, [place]: { ...brief, workspaceId } }), true);
