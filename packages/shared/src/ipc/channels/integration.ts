import { z } from 'zod';
import { channel } from '../channel.ts';
import { IntegrationAuthRequest, IntegrationProvider } from '../integrationAuth.ts';

export const integrationChannels = {
  'integration:oauthRequest': channel(
    z.object({ workspaceId: z.string(), provider: IntegrationProvider, connectionId: z.string() }),
    IntegrationAuthRequest,
  ),
};
