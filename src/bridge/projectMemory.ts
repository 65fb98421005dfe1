import type { Wire } from './wire.ts';

/** Without a workspace, that of the active one. */
export const projectMemory = ({ call }: Wire) => ({
  read: (workspaceId?: string) => call('projectMemory:read', { workspaceId }),
  history: (workspaceId?: string, limit?: number) => call('projectMemory:history', { workspaceId, limit }),
  readAt: (hash: string, workspaceId?: string) => call('projectMemory:readAt', { workspaceId, hash }),
});
