import type { StateContext } from '../core/context.ts';

/** Files that the person gives to a mission or a pane. */
export interface Attachments {}

export const createAttachments = (_ctx: StateContext): Attachments => ({});
