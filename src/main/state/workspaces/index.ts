import type { StateContext } from '../core/context.ts';

/** Project folders, their app address and their connections to other services. */
export interface Workspaces {}

export const createWorkspaces = (_ctx: StateContext): Workspaces => ({});
