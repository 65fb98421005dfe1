import { cp } from 'node:fs/promises';
import path from 'node:path';
import { folderWithin } from '../../common/folderWithin.ts';
import type { StateContext } from '../core/context.ts';
import type { Workspaces } from './index.ts';

export interface SkillFolders {
  /** Fails for an id that leads out of the store. */
  pathOf(skillId: string): string;
}

/** Agents read skills from their own folder: the store lies outside of what they may open. */
export const createSkillCopier =
  ({ state }: StateContext<'panes' | 'skills'>): Workspaces['attachSkillToPane'] =>
  async (paneId, skillId) => {
    const pane = state.panes.findPane(paneId);
    if (!pane) return null;
    if (!state.skills) throw new Error('The skill store is not available.');
    const source = state.skills.pathOf(skillId);
    const copy = path.join(await folderWithin(pane.cwd, '.evu', 'skills'), skillId);
    await cp(source, copy, { recursive: true, verbatimSymlinks: true });
    return copy;
  };
