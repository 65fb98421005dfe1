import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const vercel = ({ call }: Wire) => ({
  connect: (workspaceId: string, connection: Arg<'vercel:connect'>['connection']) =>
    call('vercel:connect', { workspaceId, connection }),
  test: (workspaceId: string, connectionId: string) => call('vercel:test', { workspaceId, connectionId }),
  disconnect: (workspaceId: string, connectionId: string) => call('vercel:disconnect', { workspaceId, connectionId }),
  listProjects: (workspaceId: string, connectionId: string) =>
    call('vercel:listProjects', { workspaceId, connectionId }),
  listEnvironments: (workspaceId: string, connectionId: string, projectId: string) =>
    call('vercel:listEnvironments', { workspaceId, connectionId, projectId }),
});
