import type { Pane } from '@halvek/shared/domain/pane';

/** The mission at work in a workspace, as far as its panes tell. */
export const missionAtWork = (panes: readonly Pane[], workspaceId: string | null): string | null =>
  panes.find((pane) => pane.missionId !== null && (workspaceId === null || pane.workspaceId === workspaceId))
    ?.missionId ?? null;
