import type { BridgeExtension } from '../../companion/stack.ts';
import { type AuthRelays, integrationHandlers } from '../../integrations/handlers.ts';
import type { IntegrationOptions } from '../../integrations/stack.ts';

/** Figma, Supabase and Vercel. Connections can always be tested; all else lives only beside a running bridge. */
export const wireIntegrations = (options: IntegrationOptions) => {
  let relays: AuthRelays | null = null;
  const extension: BridgeExtension = async (bridge) => {
    const stack = await (await import('../../integrations/stack.ts')).createIntegrationStack(options, bridge);
    // A bridge that a plug-in has started may be gone before the person is back from the provider.
    if (options.env.EVU_BRIDGE === '1') relays = stack.relays;
    return {
      routes: stack.routes,
      stop: () => {
        relays = null;
        return stack.stop();
      },
    };
  };
  return { extension, handlers: integrationHandlers(options.state.workspaces, () => relays) };
};
