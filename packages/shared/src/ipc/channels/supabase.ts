import { z } from 'zod';
import { IntegrationTestResult, SupabaseConnection, SupabaseProjectEnv } from '../../domain/integrations.ts';
import { Workspace } from '../../domain/workspace.ts';
import { channel } from '../channel.ts';

const ConnectionInput = z.object({ workspaceId: z.string(), connectionId: z.string() });

export const supabaseChannels = {
  'supabase:connect': channel(z.object({ workspaceId: z.string(), connection: SupabaseConnection }), Workspace),
  'supabase:test': channel(ConnectionInput, IntegrationTestResult),
  'supabase:disconnect': channel(ConnectionInput, Workspace),
  'supabase:listProjects': channel(
    ConnectionInput,
    z.array(z.object({ ref: z.string(), name: z.string(), organizationId: z.string().nullable() })),
  ),
  'supabase:listEnvironments': channel(ConnectionInput, z.array(SupabaseProjectEnv)),
};
