import { z } from 'zod';
import { DeployTarget, IntegrationTestResult, VercelConnection } from '../../domain/integrations.ts';
import { Workspace } from '../../domain/workspace.ts';
import { channel } from '../channel.ts';

const ConnectionInput = z.object({ workspaceId: z.string(), connectionId: z.string() });

export const vercelChannels = {
  'vercel:connect': channel(z.object({ workspaceId: z.string(), connection: VercelConnection }), Workspace),
  'vercel:test': channel(ConnectionInput, IntegrationTestResult),
  'vercel:disconnect': channel(ConnectionInput, Workspace),
  'vercel:listProjects': channel(
    ConnectionInput,
    z.array(z.object({ id: z.string(), name: z.string(), teamId: z.string().nullable() })),
  ),
  'vercel:listEnvironments': channel(
    ConnectionInput.extend({ projectId: z.string() }),
    z.array(z.object({ target: DeployTarget, url: z.string().nullable() })),
  ),
};
