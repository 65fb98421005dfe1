import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const supabase = ({ call }: Wire) => ({
  connect: (workspaceId: string, connection: Arg<'supabase:connect'>['connection']) =>
    call('supabase:connect', { workspaceId, connection }),
  test: (workspaceId: string, connectionId: string) => call('supabase:test', { workspaceId, connectionId }),
  disconnect: (workspaceId: string, connectionId: string) => call('supabase:disconnect', { workspaceId, connectionId }),
  listProjects: (workspaceId: string, connectionId: string) =>
    call('supabase:listProjects', { workspaceId, connectionId }),
  listEnvironments: (workspaceId: string, connectionId: string) =>
    call('supabase:listEnvironments', { workspaceId, connectionId }),
});
