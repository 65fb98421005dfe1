import type { StateContext } from '../core/context.ts';

/** Files that the person gives to a mission or a pane. */
export interface Attachments {
  /** Whether the file looks like one that holds credentials. `file` is its real path. */
  isDeniedAttachmentSource(file: string): boolean;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createAttachments = (_ctx: StateContext): Attachments => ({ isDeniedAttachmentSource: notBuilt });
