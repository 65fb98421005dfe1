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
  /** Where the person has taken it: else it is for the project in whose name it is kept. */
  workspaceId?: string;
}

type Briefs = Record<string, Partial<Brief> | undefined>;

/** By project and squad. They outlive the form: "Connect Figma" and a new pane lead elsewhere. */
export const useBriefs = createDrafts<Partial<Brief>>('briefs');

/**
 * Where the brief for this project and squad is kept. There can be several, as one that was taken along from another project
 * replaces none: the one that came last is shown, and the others again once that has begun.
 */
export const placeOfBrief = (briefs: Briefs, workspaceId: string | null, squadId: string): string => {
  const isFor = (place: string) => {
    const [first, squad] = place.split(' ');
    return squad === squadId && briefs[place] && (briefs[place].workspaceId ?? first) === workspaceId;
  };
  let free = `${workspaceId} ${squadId}`;
  while (briefs[free]) free += ' +';
  return Object.keys(briefs).findLast(isFor) ?? free;
};

export const takeBriefTo = (workspaceId: string, place: string): void =>
  useBriefs.setState(({ [place]: brief, ...others }) => ({ ...others, [place]: { ...brief, workspaceId } }), true);
